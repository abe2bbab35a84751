import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream';

/** Under which a page fetches what it was lent, at its own origin, whatever its policy forbids. */
export const LENT_FILES = '/lent-files/';

/** Files that pages may read, each under an address that nobody can guess. */
export interface LentFiles {
  lend(path: string): { readonly address: string; end(): void };
  /** False when nothing is lent there. */
  answer(address: string, response: ServerResponse): boolean;
}

export function createLentFiles(): LentFiles {
  const paths = new Map<string, string>();
  return {
    lend(path) {
      const address = LENT_FILES + randomUUID();
      paths.set(address, path);
      return { address, end: () => void paths.delete(address) };
    },
    answer(address, response) {
      const path = paths.get(address);
      if (path === undefined) return false;
      const file = createReadStream(path);
      file.once('open', () => {
        response.writeHead(200, { 'content-type': 'application/octet-stream' });
        // A page that goes away in the middle is no failure.
        pipeline(file, response, () => {});
      });
      file.once('error', () => {
        if (response.headersSent) response.destroy();
        else response.writeHead(404).end();
      });
      return true;
    },
  };
}
