import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';

const require = createRequire(import.meta.url);

/**
 * Returns the source of a function that runs in web pages. It must be the only export of its file,
 * and can use nothing from outside itself but the functions in the `helpers`, which are such files,
 * too. It declares them, because the built app has all these files in one folder, where imports of
 * each other would fail. The files must be in a folder "page", which is compiled with the types of
 * web pages.
 */
export function pageFunction(file: URL, ...helpers: readonly URL[]): string {
  const source = sourceOf(file);
  if (helpers.length === 0) return source;
  const declarations = helpers.map(sourceOf).join('\n');
  return `function (...values) { ${declarations}\nreturn (${source}).apply(this, values); }`;
}

function sourceOf(file: URL): string {
  return String(Object.values(require(fileURLToPath(file)))[0]);
}
