import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { extname, join, relative, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import { OWN_PAGE_HOST } from './outer-server.ts';

export const OWN_PAGE_ORIGIN = `http://${OWN_PAGE_HOST}`;
/** Start of the path of all own pages. No page can request it from a server, whatever the origin. */
export const OWN_PAGE_PATH = '/orvane-own-page/';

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
   * Returns the address to load: web addresses unchanged, and for an own file one of this origin
   * that works until the next call. Returns undefined for other files.
   */
  admit(address: string, origin?: string): string | undefined;
  /**
   * Returns the file at an address, or undefined without a valid ticket. Rejects if there is no
   * such file.
   */
  read(address: string): Promise<OwnFile | undefined>;
  /** Call for each new document of the view, to tell own pages from others. */
  addDocument(document: Document): void;
  /** Returns the "file:" address of an own page, and the document's own address otherwise. */
  addressOf(document: Document): string;
}

type Document = Pick<Protocol.Page.Frame, 'loaderId' | 'url' | 'urlFragment'>;

export function createOwnPages(directory: string): OwnPages {
  /** Start of the addresses that can be read now. */
  let base: string | undefined;
  /** Loader IDs, because another page can change its address to that of an own page. */
  const ownDocuments = new Set<string>();
  const pathOf = (address: string) => {
    const [, , , ...path] = new URL(address).pathname.split('/');
    return join(directory, decodeURIComponent(path.join('/')));
  };
  return {
    admit(address, origin = OWN_PAGE_ORIGIN) {
      base = undefined;
      if (!address.startsWith('file:')) return address;
      const { pathname, search, hash, href } = new URL(address);
      const path = relative(directory, fileURLToPath(new URL(pathname, href)));
      if (path.startsWith('..') || !existsSync(join(directory, path))) return undefined;
      base = `${origin}${OWN_PAGE_PATH}${randomUUID()}/`;
      return `${base}${path.split(sep).map(encodeURIComponent).join('/')}${search}${hash}`;
    },
    async read(address) {
      if (!base || !address.startsWith(base)) return undefined;
      const path = pathOf(address);
      if (relative(directory, path).startsWith('..')) return undefined;
      const type = TYPES[extname(path)] ?? 'application/octet-stream';
      return { type, content: await readFile(path) };
    },
    addDocument({ loaderId, url }) {
      if (URL.parse(url)?.pathname.startsWith(OWN_PAGE_PATH)) ownDocuments.add(loaderId);
    },
    addressOf({ loaderId, url, urlFragment = '' }) {
      const address = url + urlFragment;
      if (!ownDocuments.has(loaderId)) return address;
      const { search, hash } = new URL(address);
      return `${pathToFileURL(pathOf(address)).href}${search}${hash}`;
    },
  };
}
