import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { WindowColors } from '../platform.ts';
import { createTemporaryUrls, type TemporaryUrls } from './temporary-urls.ts';

/**
 * The browser resolves these names to the server's port of this run, so the addresses stay. Profiles
 * remember this one as the place that the outer page was installed from.
 */
export const OUTER_HOST = 'shell.localhost';
/**
 * Of the app's own pages. They are answered on their way out and never reach the server; only the
 * empty page with which a view begins does. It has the host of the page that comes first, which can
 * so begin in the same process.
 */
export const OWN_PAGE_HOST = 'app.localhost';
export const VIEW_ADDRESS = `http://${OWN_PAGE_HOST}/view/`;

/**
 * The outer page is an isolated app, the only kind of page that may hold embedded views. Its
 * address is made of a key that never changes and the ending of an app that is served, not signed.
 */
const SERVED_APP = Buffer.from([0, 0, 2]);
export const OUTER_ORIGIN = `isolated-app://${base32(
  Buffer.concat([createHash('sha256').update('orvane-desk').digest(), SERVED_APP]),
)}/`;

/**
 * What the outer page may do, and so what a page in it can be allowed. Without a camera here the
 * browser refuses every request for one by itself.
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
  /** How a new window looks before its script has run. */
  readonly firstLook: () => WindowColors;
}

/** Serves the outer page's empty document and the views'. Their scripts come from the process. */
export async function startOuterServer(options: OuterServerOptions): Promise<OuterServer> {
  const { name, iconPath, firstLook } = options;
  const policies = ['controlled-frame', 'cross-origin-isolated', ...OUTER_PERMISSIONS];
  const manifest = {
    name,
    short_name: name,
    version: '1.0.0',
    id: '/',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    // Without a frame the page fills the window. A later change would erase every page's data.
    display_override: ['unframed'],
    icons: [{ src: '/icon.png', sizes: '256x256', type: 'image/png' }],
    permissions_policy: Object.fromEntries(policies.map((policy) => [policy, ['*']])),
  };
  const icon = readFileSync(iconPath);
  const files: Readonly<Record<string, readonly [type: string, content: () => string | Buffer]>> = {
    '/': ['text/html', () => emptyDocument(firstLook())],
    '/.well-known/manifest.webmanifest': [
      'application/manifest+json',
      () => JSON.stringify(manifest),
    ],
    '/icon.png': ['image/png', () => icon],
  };
  const lentFiles = createTemporaryUrls();
  const server = createServer((request, response) => {
    const { host } = request.headers;
    if (lentFiles.answer(request.url ?? '', response)) return;
    if (host === OWN_PAGE_HOST && request.url?.startsWith(new URL(VIEW_ADDRESS).pathname)) {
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
    createTemporaryUrl: lentFiles.create,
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
