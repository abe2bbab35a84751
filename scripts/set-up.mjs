// Runs before every command, on any Node.js from 18 up, so it needs no package: installs what is
// missing and then hands over to the script named on the command line, on the Node.js we ship.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const packages = join(root, 'node_modules');
const windows = process.platform === 'win32';

function run(command, args, options = {}) {
  const { error, status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
  if (error) throw error;
  return status ?? 1;
}

function installPackages() {
  const stamp = join(packages, '.installed-lock');
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('Installing packages…');
  // "ci" empties the folder first, which would pull the packages from under a running app.
  const command = existsSync(packages) ? 'install' : 'ci';
  const flags = ['--no-audit', '--no-fund', '--loglevel=error'];
  const status = run('npm', [command, ...flags], { shell: windows });
  if (status !== 0) process.exit(status);
  writeFileSync(stamp, lock);
}

installPackages();
const [script, ...args] = process.argv.slice(2);
const node = join(packages, 'node', 'bin', windows ? 'node.exe' : 'node');
if (script) process.exit(run(node, [join(root, script), ...args]));
