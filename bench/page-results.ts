// Measures how long a page waits for a large result, and how long other requests wait meanwhile.
import { pagePush } from '../src/common/page-channel.ts';
import { createTestBrowser, openSite } from '../src/platform/chromium/test-browser.ts';
import { median, printMeasurement } from './measurements.ts';

const ROUNDS = 7;
const RECORDS = 50_000;
const MEGABYTES = 100;

/** Reports how long the request took, and the longest of the requests that were sent meanwhile. */
const MEASURE = `host.subscribe('measure', async (channel) => {
  let waiting = true;
  const others = (async () => {
    let longest = 0;
    while (waiting) {
      const askedAt = performance.now();
      await host.request('other', []);
      longest = Math.max(longest, performance.now() - askedAt);
    }
    return longest;
  })();
  const startedAt = performance.now();
  await host.request(channel, []);
  const time = performance.now() - startedAt;
  waiting = false;
  host.request('measured', [time, await others]);
});`;

export async function measurePageResults(): Promise<void> {
  const browser = createTestBrowser();
  const site = await openSite();
  try {
    await browser.host.start();
    const { page } = browser.open({
      bridge: { arguments: [], initialData: () => undefined, script: MEASURE },
    });
    await page.load(site.origin);
    const nodes = Array.from({ length: RECORDS }, (_, index) => nodeOf(index));
    const bytes = Buffer.alloc(MEGABYTES * 1024 * 1024, 7);
    const { pageRequests } = browser.host;
    pageRequests.handle('records', () => ({ nodes }));
    pageRequests.handle('bytes', () => ({ bytes }));
    pageRequests.handle('other', () => undefined);
    const ask = (channel: string) =>
      new Promise<{ readonly time: number; readonly others: number }>((resolve) => {
        pageRequests.handle('measured', (_sender, [time, others]) =>
          resolve({ time: Number(time), others: Number(others) }),
        );
        page.push(pagePush<[string]>('measure'), channel);
      });

    const alone: number[] = [];
    const records: number[] = [];
    const previews: Awaited<ReturnType<typeof ask>>[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      const startedAt = performance.now();
      JSON.parse(JSON.stringify({ nodes }));
      alone.push(performance.now() - startedAt);
      records.push((await ask('records')).time);
      previews.push(await ask('bytes'));
    }
    const share = `${(median(records) / median(alone)).toFixed(2)} times its time`;
    printMeasurement(
      `JSON of ${RECORDS} records`,
      `${Math.round(median(alone))} ms to write and parse`,
      '',
    );
    printMeasurement(
      'the same, sent to a page',
      `${Math.round(median(records))} ms, ${share}`,
      'at most twice',
    );
    const time = Math.round(median(previews.map((preview) => preview.time)));
    const others = Math.round(median(previews.map((preview) => preview.others)));
    const figure = `${time} ms, others waited ${others} ms`;
    printMeasurement(`${MEGABYTES} MB, sent to a page`, figure, 'less than 3 s, and 0.5 s');
  } finally {
    site.close();
    await browser.end();
  }
}

/** Returns a file as the list of cloud files contains it. */
function nodeOf(index: number) {
  const time = new Date(index * 1e7).toISOString();
  return {
    id: `file-${index}`,
    kind: 'file',
    parentId: `folder-${index % 500}`,
    name: `季度报告 ${index}.pdf`,
    byteSize: index * 37,
    mimeType: 'application/pdf',
    sha256: 'ab'.repeat(32),
    createdAt: time,
    updatedAt: time,
  };
}
