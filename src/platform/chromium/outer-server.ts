import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { WindowColors } from '../platform.ts';
import { createTemporaryUrls, type TemporaryUrls } from './temporary-urls.ts';

/**
 * Host from which the browser installs the outer page. The browser maps it to the server's current
 * port, so that the address stays the same: profiles store it.
 */
export const OUTER_HOST = 'shell.localhost';
/**
 * Host of the app's own pages. Requests for them are intercepted and never reach the server. Only
 * the empty page with which a view starts comes from there. It has the same host as the first real
 * page, so that both can use the same renderer process.
 */
export const OWN_PAGE_HOST = 'app.localhost';
/** Path of the empty page with which every view starts. */
export const VIEW_PATH = '/orvane-view/';
export const VIEW_ADDRESS = `http://${OWN_PAGE_HOST}${VIEW_PATH}`;

/**
 * Ending in the address of an isolated web app that comes from a server, not from a signed file.
 * The outer page is an isolated app because no other page may contain views. The rest of its
 * address is a constant key.
 */
const UNSIGNED_APP = Buffer.from([0, 0, 2]);
export const OUTER_ORIGIN = `isolated-app://${base32(
  Buffer.concat([createHash('sha256').update('orvane-desk').digest(), UNSIGNED_APP]),
)}/`;

/**
 * Permissions of the outer page. Pages in it can get these at most, so the browser refuses every
 * request for a camera by itself.
 */
export const OUTER_PERMISSIONS = ['window-management', 'clipboard-write', 'microphone'] as const;

export interface OuterServer {
  readonly port: number;
  readonly createTemporaryUrl: TemporaryUrls['create'];
  close(): void;
}

export interface OuterServerOptions {
  readonly name: string;
  readonly iconPath: string;
  /** Returns the colors of a new window before its script has run. */
  readonly initialColors: () => WindowColors;
}

/**
 * Serves the empty documents of the outer page and of new views. The process injects their scripts.
 */
export async function startOuterServer(options: OuterServerOptions): Promise<OuterServer> {
  const { name, iconPath, initialColors } = options;
  const policies = ['controlled-frame', 'cross-origin-isolated', ...OUTER_PERMISSIONS];
  const manifest = {
    name,
    short_name: name,
    version: '1.0.0',
    id: '/',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    // Lets the page fill the window. Never change this: the browser would delete the data of all
    // pages.
    display_override: ['unframed'],
    icons: [{ src: '/icon.png', sizes: '256x256', type: 'image/png' }],
    permissions_policy: Object.fromEntries(policies.map((policy) => [policy, ['*']])),
  };
  const icon = readFileSync(iconPath);
  const files: Readonly<Record<string, readonly [type: string, content: () => string | Buffer]>> = {
    '/': ['text/html', () => emptyDocument(initialColors())],
    '/.well-known/manifest.webmanifest': [
      'application/manifest+json',
      () => JSON.stringify(manifest),
    ],
    '/icon.png': ['image/png', () => icon],
  };
  const temporaryUrls = createTemporaryUrls();
  const server = createServer((request, response) => {
    const { host } = request.headers;
    if (temporaryUrls.respond(request.url ?? '', response)) return;
    if (host === OWN_PAGE_HOST && request.url?.startsWith(VIEW_PATH)) {
      response.writeHead(200, { 'content-type': 'text/html' }).end('<!doctype html>');
      return;
    }
    const file = files[request.url ?? ''];
    if (host !== OUTER_HOST || !file) {
      response.writeHead(404).end();
      return;
    }
    const [type, content] = file;
    response
      .writeHead(200, {
        'content-type': type,
        'cache-control': 'no-store',
        'x-frame-options': 'DENY',
      })
      .end(content());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    createTemporaryUrl: temporaryUrls.create,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

function emptyDocument({ dark, background }: WindowColors): string {
  return `<!doctype html>
<html style="color-scheme: ${dark ? 'dark' : 'light'}; background: ${background}">
<meta name="theme-color" content="${background}"><body>`;
}

function base32(bytes: Uint8Array): string {
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const groups = bits.match(/.{1,5}/g) ?? [];
  return groups
    .map((group) => 'abcdefghijklmnopqrstuvwxyz234567'[Number.parseInt(group.padEnd(5, '0'), 2)])
    .join('');
}
