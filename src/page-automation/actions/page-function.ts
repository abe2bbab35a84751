import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';

const require = createRequire(import.meta.url);

/**
 * The source of a function that runs in web pages: the only one of its file. The file lies in a folder
 * "page", where the compiler knows what a page has, and the function uses nothing from outside itself.
 */
export function pageFunction(file: URL): string {
  return String(Object.values(require(fileURLToPath(file)))[0]);
}
