// The first script of every command. Written so that old versions of Node.js can read it, too, and
// say what is missing.
const version = process.versions.node;

if (Number.parseInt(version, 10) < 18) {
  console.error(
    `This needs Node.js 18 or newer, and you have ${version}. To install it: https://nodejs.org`,
  );
  process.exit(1);
}
import('./set-up.mjs');
