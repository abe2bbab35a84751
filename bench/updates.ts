// Measures the download of an update with its check, against a plain download, and how often the
// window is redrawn while the user watches.
import { createHash, randomBytes } from 'node:crypto';
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { listen } from '../peers/common/listen.ts';
import { startDownloadSite } from '../peers/download-site/main.ts';
import { openPage } from '../peers/simulated-user/page-connection.ts';
import { createNetworkFetch } from '../src/platform/desktop/network-fetch.ts';
import { downloadFile } from '../src/platform/updater/download.ts';
import { prepareApp } from '../tests/support/app.ts';
import { signedInData } from '../tests/support/signed-in-data.ts';
import { median, printMeasurement } from './measurements.ts';

const PIECE = randomBytes(1024 * 1024);
const PIECES = 200;
const WATCHED_MS = 3000;

export async function measureUpdates(): Promise<void> {
  await measureDownload();
  await measureWindow();
}

async function measureDownload(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-updates-'));
  const hash = createHash('sha512');
  for (let count = 0; count < PIECES; count += 1) hash.update(PIECE);
  const server = createServer((_request, response) => {
    Readable.from(Array.from({ length: PIECES }, () => PIECE)).pipe(response);
  });
  const address = `http://127.0.0.1:${await listen(server)}/app.zip`;
  const file = { address, size: PIECE.length * PIECES, sha512: hash.digest('base64') };
  const fetch = createNetworkFetch(async () => ({
    http: undefined,
    https: undefined,
    direct: [],
  }));
  const { signal } = new AbortController();
  const bare: number[] = [];
  const checked: number[] = [];

  async function time(samples: number[], work: () => Promise<unknown>): Promise<void> {
    const began = performance.now();
    await work();
    samples.push(performance.now() - began);
  }

  try {
    for (let round = 0; round < 7; round += 1) {
      await time(bare, async () => {
        const { body } = await fetch(address);
        if (body) await pipeline(body, createWriteStream(join(folder, 'bare')));
      });
      await time(checked, () =>
        downloadFile(file, {
          directory: folder,
          request: (url) => fetch(url, { signal }),
          signal,
          onProgress() {},
        }),
      );
      rmSync(join(folder, 'app.zip'));
    }
    const share = median(bare) / median(checked);
    printMeasurement(
      'download of 200 MiB',
      `${Math.round(share * 100)} % of the speed without a check`,
      'at least 50 %',
    );
  } finally {
    server.close();
    server.closeAllConnections();
    rmSync(folder, { recursive: true });
  }
}

/** The dialog shows the progress, which changes far more often than a user can read. */
async function measureWindow(): Promise<void> {
  const site = await startDownloadSite();
  const endings: (() => unknown)[] = [site.stop];
  const owner = {
    after: (end: () => unknown) => void endings.unshift(end),
    diagnostic: console.error,
  };
  try {
    const app = await prepareApp(
      owner,
      { ORVANE_PRESENTED_SYSTEM: 'win32' },
      await signedInData(),
      { version: '1.3.0', updateOrigin: site.origin },
    );
    const { user } = app;
    app.start();
    await user.sees('Mei Lin');
    await user.evaluate('void ravkUpdates.onChanged(() => { globalThis.pushes += 1; })');
    const page = await openPage(join(app.directory, 'browser'), 'webview', (address) =>
      address.startsWith('http:'),
    );
    await page.send('Performance.enable', {});
    const layouts = async () => {
      const { metrics } = await page.send('Performance.getMetrics', {});
      return Object(metrics).find(({ name }: { name: string }) => name === 'LayoutCount').value;
    };

    site.play('busy-download');
    site.offer('1.4.0');
    const menu = user.at('windows-menu');
    await menu.clicks('打开应用菜单');
    await menu.clicks('关于 Orvane AI Staging');
    await user.clicks('检查更新');
    await user.sees('正在下载');
    await page.evaluate('globalThis.pushes = 0');
    const before = await layouts();
    await delay(WATCHED_MS);
    const redraws = (await layouts()) - before;
    const pushes = Number(await page.evaluate('globalThis.pushes'));
    page.close();
    const perSecond = (count: number) => `${((count * 1000) / WATCHED_MS).toFixed(1)} per second`;
    printMeasurement('progress updates', perSecond(pushes), 'less than 10');
    printMeasurement('redraws for them', perSecond(redraws), 'less than 10');
  } finally {
    for (const end of endings) await end();
  }
}
