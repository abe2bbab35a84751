import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { extname, join } from 'node:path';
import { json } from 'node:stream/consumers';
import { type ApiOptions, createApi } from './api.ts';
import { type ControlRequest, handleControlRequest } from './control.ts';
import type { Home } from './home.ts';
import type { AppTools } from './tools.ts';

export interface HarnessServerOptions extends ApiOptions {
  /** The page's first address contains it. A cookie then takes its place. */
  readonly token: string;
  readonly available: () => boolean;
  /** Connects to the app's tools at the first call. */
  readonly tools: () => Promise<AppTools>;
}

/** Shown to a user who opens the address without the token in a browser. */
const CLOSED = '请从应用中打开。Open it in the app.';

/** The page's files, which `scripts/build.ts` puts next to the bundle of this code. */
const PAGE_FILES = new Set(['index.html', 'ravk-desktop-logo.png', 'main.js', 'style.css']);
const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
};

export function createHarnessServer(options: HarnessServerOptions): Server {
  const { home, token, scenarios, available, tools } = options;
  const cookie = `ravk-auth-s=${randomBytes(24).toString('base64url')}`;
  const api = createApi(options);
  const control = (request: ControlRequest, response: ServerResponse) =>
    handleControlRequest(request, response, tools);
  let rejectsCookie = scenarios.has('stale-cookie');
  let pagesLost = scenarios.get('page-lost') ?? 0;
  let pagesRefused = scenarios.get('page-refused') ?? 0;

  function isSignedIn({ headers, url }: IncomingMessage): boolean {
    if (!headers.cookie?.split('; ').includes(cookie)) return false;
    // Browsers send this header. The scenario affects only the app's own requests.
    const fromProgram = headers['sec-fetch-site'] === undefined;
    if (!rejectsCookie || !fromProgram || !url?.startsWith('/api/')) return true;
    rejectsCookie = false;
    return false;
  }

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const address = new URL(request.url ?? '/', 'http://harness');
    const { pathname: path, searchParams } = address;
    if (!available()) return send(response, 503, 'text/plain', 'Starting');
    if (request.headers['sec-fetch-dest'] === 'document') {
      pagesLost -= 1;
      if (pagesLost >= 0) return void response.destroy();
      pagesRefused -= 1;
      if (pagesRefused >= 0) return send(response, 500, 'text/plain', 'Internal Server Error');
    }

    if (path === '/' && searchParams.get('token') === token) {
      // A copied link must not contain the token.
      searchParams.delete('token');
      const headers = { 'set-cookie': `${cookie}; Path=/; HttpOnly; SameSite=Strict` };
      return void response.writeHead(302, { ...headers, location: `/${address.search}` }).end();
    }
    if (searchParams.has('token') || !isSignedIn(request)) {
      return send(response, 401, 'text/plain; charset=utf-8', CLOSED);
    }

    const file = path === '/' ? 'index.html' : path.slice(1);
    if (PAGE_FILES.has(file)) {
      return send(response, 200, CONTENT_TYPES[extname(file)] ?? '', readPageFile(file, home));
    }
    const handle = path === '/__control' ? control : api.get(path);
    if (!handle || request.method !== 'POST') return send(response, 404, 'text/plain', 'Not found');
    const result = await handle(Object(await json(request).catch(() => undefined)), response);
    if (response.headersSent) return;
    if (result === undefined) return send(response, 400, 'text/plain', 'Bad request');
    send(response, 200, 'application/json', JSON.stringify(result));
  }

  return createServer((request, response) => {
    respond(request, response).catch((error) => {
      if (response.headersSent) response.destroy();
      else send(response, 500, 'text/plain', String(error));
    });
  });
}

/** Reads the file anew for each request, so that a reload shows the latest build. */
function readPageFile(file: string, home: Home): string | Buffer {
  const content = readFileSync(join(import.meta.dirname, file));
  if (file !== 'index.html') return content;
  const { locale, theme } = home.preferences();
  return content.toString().replace('"zh"', `"${locale}"`).replace('"system"', `"${theme}"`);
}

function send(response: ServerResponse, status: number, type: string, body: string | Buffer): void {
  response.writeHead(status, { 'content-type': type, 'cache-control': 'no-store' }).end(body);
}
