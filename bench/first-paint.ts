import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { dirname, extname, join } from 'node:path';
import { listen } from '../peers/common/listen.ts';
import { createTestBrowser } from '../src/platform/chromium/test-browser.ts';

/** The first page that a user sees of the app. */
export const FIRST_PAGE = 'splash.html?theme=light&locale=en';
export const PAGES = join(dirname(import.meta.dirname), 'build');

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.css': 'text/css',
  '.js': 'text/javascript',
};

/** Calls `tell` with the time of the page's first paint, in milliseconds since 1970. */
export const WATCH_PAINT = `new PerformanceObserver((list) => {
  const [paint] = list.getEntriesByName('first-contentful-paint');
  if (paint) tell(performance.timeOrigin + paint.startTime);
}).observe({ type: 'paint', buffered: true });`;

/** Serves the app's own pages, each of which reports when it was first painted. */
export interface PaintServer {
  readonly origin: string;
  /** Call with the time of a first paint that a page reported in another way. */
  report(paintedAt: number): void;
  /** Returns the milliseconds from the call of `start` to the next first paint. */
  timeToPaint(start: () => unknown): Promise<number>;
  /** Returns the milliseconds that the browser without the app needs for a first paint. */
  timeBrowserAlone(): Promise<number>;
  stop(): void;
}

export async function startPaintServer(): Promise<PaintServer> {
  const server = createServer(async (request, response) => {
    const [path = '', query] = request.url?.split('?') ?? [];
    if (path === '/painted') report(Number(query));
    const file = await readFile(join(PAGES, path)).catch(() => '');
    const script = path.endsWith('.html')
      ? `<script>{ const tell = (time) => fetch('/painted?' + time); ${WATCH_PAINT} }</script>`
      : '';
    response.setHeader('content-type', CONTENT_TYPES[extname(path)] ?? 'text/plain');
    response.end(Buffer.concat([Buffer.from(script), Buffer.from(file)]));
  });
  const origin = `http://127.0.0.1:${await listen(server)}`;

  function report(paintedAt: number): void {
    server.emit('painted', paintedAt);
  }

  async function timeToPaint(start: () => unknown): Promise<number> {
    const startedAt = Date.now();
    const painted = once(server, 'painted');
    await start();
    return Number((await painted)[0]) - startedAt;
  }

  async function timeBrowserAlone(): Promise<number> {
    const profile = createTestBrowser();
    let end = async () => {};
    const time = await timeToPaint(() => {
      end = startBrowser(profile.profileDirectory, `${origin}/${FIRST_PAGE}`);
    });
    await end();
    await profile.end();
    return time;
  }

  return Object.freeze({
    origin,
    report,
    timeToPaint,
    timeBrowserAlone,
    stop() {
      server.close();
      server.closeAllConnections();
    },
  });
}

/** Returns a function that ends the browser. */
function startBrowser(profileDirectory: string, page: string): () => Promise<void> {
  const flags = [
    '--headless=new',
    '--no-first-run',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--password-store=basic',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  const browser = spawn(
    process.env.ORVANE_BROWSER ?? 'chromium',
    [...flags, `--user-data-dir=${profileDirectory}`, `--app=${page}`],
    { stdio: 'ignore' },
  );
  return async () => {
    const ended = once(browser, 'exit');
    browser.kill();
    await ended;
  };
}
