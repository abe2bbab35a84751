import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { extname, join, relative, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { OWN_PAGE_HOST } from './outer-server.ts';

export const OWN_PAGE_ORIGIN = `http://${OWN_PAGE_HOST}`;

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
};

export interface OwnFile {
  readonly type: string;
  readonly content: Buffer;
}

/**
 * Serves the app's own pages, which a view cannot load as files. Their addresses contain a ticket
 * that only works for one load, started by the app. Otherwise any page could open the app's sign-in
 * page with a text of its choice.
 */
export interface OwnPages {
  /**
   * Returns the address to load: web addresses unchanged, and for an own file one that works until
   * the next call. Returns undefined for other files.
   */
  admit(address: string): string | undefined;
  /**
   * Returns the file at an address, or undefined without a valid ticket. Rejects if there is no
   * such file.
   */
  read(address: string): Promise<OwnFile | undefined>;
  /** Returns the "file:" address of an own page, and any other address unchanged. */
  publicAddress(address: string): string;
}

export function createOwnPages(directory: string): OwnPages {
  let ticket: string | undefined;
  const pathOf = (address: string) => {
    const [, , ...path] = new URL(address).pathname.split('/');
    return path.join('/');
  };
  return {
    admit(address) {
      ticket = undefined;
      if (!address.startsWith('file:')) return address;
      const { pathname, search, hash, href } = new URL(address);
      const path = relative(directory, fileURLToPath(new URL(pathname, href)));
      if (path.startsWith('..') || !existsSync(join(directory, path))) return undefined;
      ticket = randomUUID();
      const name = path.split(sep).map(encodeURIComponent).join('/');
      return `${OWN_PAGE_ORIGIN}/${ticket}/${name}${search}${hash}`;
    },
    async read(address) {
      if (!ticket || !address.startsWith(`${OWN_PAGE_ORIGIN}/${ticket}/`)) return undefined;
      const path = join(directory, decodeURIComponent(pathOf(address)));
      if (relative(directory, path).startsWith('..')) return undefined;
      const type = TYPES[extname(path)] ?? 'application/octet-stream';
      return { type, content: await readFile(path) };
    },
    publicAddress(address) {
      if (!address.startsWith(`${OWN_PAGE_ORIGIN}/`)) return address;
      const { search, hash } = new URL(address);
      const file = pathToFileURL(join(directory, decodeURIComponent(pathOf(address))));
      return `${file.href}${search}${hash}`;
    },
  };
}
