import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';

const require = createRequire(import.meta.url);

/**
 * Returns the source of a function that runs in web pages. It must be the only export of its file,
 * and must not use anything from outside itself. The file must be in a folder "page", which is
 * compiled with the types of web pages.
 */
export function pageFunction(file: URL): string {
  return String(Object.values(require(fileURLToPath(file)))[0]);
}
