// The desktop under the app against the browser alone: the same page, on copies of one profile.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { dirname, extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { listen } from '../peers/common/listen.ts';
import { pagePush } from '../src/common/page-channel.ts';
import { createTestBrowser, type TestBrowser } from '../src/platform/chromium/test-browser.ts';
import { median, printMeasurement } from './measurements.ts';

const ROUNDS = 7;
const REQUESTS = 3000;
/** The first that a person sees of the app. */
const PAGE = 'splash.html?theme=light&locale=en';
const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.css': 'text/css',
  '.js': 'text/javascript',
};

/** Has `tell` called with the time of the page's first paint, in milliseconds since 1970. */
const WATCH_PAINT = `new PerformanceObserver((list) => {
  const [paint] = list.getEntriesByName('first-contentful-paint');
  if (paint) tell(performance.timeOrigin + paint.startTime);
}).observe({ type: 'paint', buffered: true });`;

/** Answers what the browser alone needs for its first paint, in milliseconds. */
export async function measurePlatform(): Promise<number> {
  const pages = join(dirname(import.meta.dirname), 'build');
  const server = createServer(async (request, response) => {
    const [path = '', query] = request.url?.split('?') ?? [];
    if (path === '/painted') server.emit('painted', Number(query));
    const file = await readFile(join(pages, path)).catch(() => '');
    const script = path.endsWith('.html')
      ? `<script>{ const tell = (time) => fetch('/painted?' + time); ${WATCH_PAINT} }</script>`
      : '';
    response.setHeader('content-type', TYPES[extname(path)] ?? 'text/plain');
    response.end(Buffer.concat([Buffer.from(script), Buffer.from(file)]));
  });
  const origin = `http://127.0.0.1:${await listen(server)}`;
  const paintAfter = async (start: () => unknown) => {
    const startedAt = Date.now();
    const painted = once(server, 'painted');
    await start();
    return Number((await painted)[0]) - startedAt;
  };

  const alone: number[] = [];
  const layered: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      alone.push(await paintAlone(`${origin}/${PAGE}`, paintAfter));
      const browser = createTestBrowser();
      const time = await paintAfter(async () => {
        await browser.host.start();
        browser.host.pageRequests.handle('painted', (_sender, [time]) =>
          server.emit('painted', Number(time)),
        );
        const window = browser.open({
          bridge: {
            script: `const tell = (time) => host.request('painted', [time]); ${WATCH_PAINT}`,
            arguments: [],
            initialData: () => undefined,
          },
        });
        await window.page.load(`${pathToFileURL(pages)}/${PAGE}`);
        window.show();
      });
      layered.push(time);
      if (round === ROUNDS - 1) {
        await measureRequests(browser, `${origin}/`);
        await measureFile(browser, `${origin}/`);
      }
      await browser.end();
    }
  } finally {
    server.close();
    server.closeAllConnections();
  }
  const yardstick = median(alone);
  const ours = median(layered);
  const share = `${(ours / yardstick).toFixed(2)} times its time`;
  printMeasurement('first paint, browser alone', `${Math.round(yardstick)} ms`, '');
  printMeasurement(
    'first paint of the app',
    `${Math.round(ours)} ms, ${share}`,
    'less than 1.5 times',
  );
  return Math.round(yardstick);
}

async function paintAlone(
  page: string,
  paintAfter: (start: () => unknown) => Promise<number>,
): Promise<number> {
  const profile = createTestBrowser();
  const root = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const flags = [
    '--headless=new',
    '--no-first-run',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--password-store=basic',
    ...root,
  ];
  let end = async () => {};
  const time = await paintAfter(() => {
    const browser = spawn(
      process.env.ORVANE_BROWSER ?? 'chromium',
      [...flags, `--user-data-dir=${profile.profileDirectory}`, `--app=${page}`],
      { stdio: 'ignore' },
    );
    end = async () => {
      const ended = once(browser, 'exit');
      browser.kill();
      await ended;
    };
  });
  await end();
  await profile.end();
  return time;
}

async function measureRequests(browser: TestBrowser, page: string): Promise<void> {
  const { host } = browser;
  const window = browser.open({
    bridge: {
      arguments: [],
      initialData: () => undefined,
      script: `host.subscribe('measure', async () => {
        const times = [];
        for (let count = 0; count < ${REQUESTS}; count += 1) {
          const startedAt = performance.now();
          await host.request('same', [count]);
          times.push(performance.now() - startedAt);
        }
        host.request('measured', [times]);
      });`,
    },
  });
  await window.page.load(page);
  host.pageRequests.handle('same', (_sender, [value]) => value);
  const times = await new Promise<readonly unknown[]>((resolve) => {
    host.pageRequests.handle('measured', (_sender, [value]) => {
      resolve(Array.isArray(value) ? value : []);
    });
    window.page.push(pagePush('measure'));
  });
  printMeasurement(
    'a page request',
    `${median(times.map(Number)).toFixed(2)} ms`,
    'less than 1 ms',
  );
}

const FILE_MEGABYTES = 100;

async function measureFile(browser: TestBrowser, page: string): Promise<void> {
  const { host } = browser;
  const path = join(browser.profileDirectory, 'large');
  writeFileSync(path, Buffer.alloc(FILE_MEGABYTES * 1024 * 1024, 7));
  const window = browser.open({
    bridge: {
      arguments: [],
      initialData: () => undefined,
      script: `host.subscribe('read', async () => {
        const startedAt = performance.now();
        const file = await fetch(await host.request('lend', []));
        const { byteLength } = await file.arrayBuffer();
        host.request('was read', [performance.now() - startedAt, byteLength]);
      });`,
    },
  });
  await window.page.load(page);
  host.pageRequests.handle('lend', (sender) => sender.createFileUrl(path));
  const before = process.memoryUsage().rss;
  const time = await new Promise<number>((resolve) => {
    host.pageRequests.handle('was read', (_sender, [time]) => resolve(Number(time)));
    window.page.push(pagePush('read'));
  });
  const grown = Math.round((process.memoryUsage().rss - before) / 1024 / 1024);
  const figure = `${Math.round(time)} ms, the process grew by ${grown} MB`;
  printMeasurement(`a file of ${FILE_MEGABYTES} MB to a page`, figure, 'less than 3 s, and 30 MB');
}

if (import.meta.main) await measurePlatform();
