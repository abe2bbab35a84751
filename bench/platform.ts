// Measures the desktop layer against the browser alone, with the same page and copies of one
// profile.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { pagePush } from '../src/common/page-channel.ts';
import { createTestBrowser, type TestBrowser } from '../src/platform/chromium/test-browser.ts';
import { FIRST_PAGE, PAGES, startPaintServer, WATCH_PAINT } from './first-paint.ts';
import { median, printMeasurement } from './measurements.ts';

const ROUNDS = 7;
const REQUESTS = 3000;

export async function measurePlatform(): Promise<void> {
  const server = await startPaintServer();
  const alone: number[] = [];
  const layered: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      alone.push(await server.timeBrowserAlone());
      const browser = createTestBrowser();
      const time = await server.timeToPaint(async () => {
        await browser.host.start();
        browser.host.pageRequests.handle('painted', (_sender, [paintedAt]) =>
          server.report(Number(paintedAt)),
        );
        const window = browser.open({
          bridge: {
            script: `const tell = (time) => host.request('painted', [time]); ${WATCH_PAINT}`,
            arguments: [],
            initialData: () => undefined,
          },
        });
        await window.page.load(`${pathToFileURL(PAGES)}/${FIRST_PAGE}`);
        window.show();
      });
      layered.push(time);
      if (round === ROUNDS - 1) {
        await measureRequests(browser, `${server.origin}/`);
        await measureFile(browser, `${server.origin}/`);
      }
      await browser.end();
    }
  } finally {
    server.stop();
  }
  const yardstick = median(alone);
  const ours = median(layered);
  const share = `${(ours / yardstick).toFixed(2)} times the browser alone`;
  printMeasurement('first paint, browser alone', `${Math.round(yardstick)} ms`, '');
  printMeasurement(
    'first paint of the app',
    `${Math.round(ours)} ms, ${share}`,
    'less than 1.5 times',
  );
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
