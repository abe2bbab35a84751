import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DownloadReport } from '../platform/index.ts';
import { DownloadMonitor } from './download-monitor.ts';
import { formatUpdateBytes, sanitizeUpdateText } from './log.ts';

test('writes one short line, with only the host and file name of addresses', () => {
  for (const [text, line] of [
    ['at https://ann:pw@d.test:81/v1/app%20x.zip?key=1#2.', 'at d.test:81/app x.zip.'],
    ['"HTTPS://d.test/" (http://e.test)\r\n\r\nnext', '"d.test" (e.test) next'],
    ['x://[ and a:// b', '[url] and [url] b'],
    ['a'.repeat(501), `${'a'.repeat(500)}…`],
  ] as const) {
    assert.equal(sanitizeUpdateText(text), line);
  }
  const began = performance.now();
  for (const hostile of ['a.', '!', 'a://!']) sanitizeUpdateText(hostile.repeat(200_000));
  assert.ok(performance.now() - began < 2000);
});

test('formats sizes for reading', () => {
  const sizes = [-5, 1023, 1536, 10_240, 1024 ** 2 - 1, 2 * 1024 ** 2, 1024 ** 4];
  assert.deepEqual(sizes.map(formatUpdateBytes), [
    '0 B',
    '1023 B',
    '1.5 KB',
    '10 KB',
    '1024 KB',
    '2.0 MB',
    '1024 GB',
  ]);
});

test('logs a download’s progress every 10 percent, and reports a stall once', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const lines: string[] = [];
  const stalls: number[] = [];
  const monitor = new DownloadMonitor({
    version: '1.4.0',
    total: 2000,
    source: 'd.test/app.zip',
    log: (line) => void lines.push(line),
    onStall: () => void stalls.push(Date.now()),
  });
  const at = (percent: number): DownloadReport => ({
    percent,
    transferred: percent * 20,
    bytesPerSecond: 10,
  });
  for (const percent of [5, 9, 10, 35, 36]) monitor.progress(at(percent));
  // Ticks separately, because the mocked clock jumps to the end of a tick before its timers run.
  for (const seconds of [10, 10, 10, 5]) t.mock.timers.tick(seconds * 1000);
  monitor.progress(at(37));
  t.mock.timers.tick(10_000);
  monitor.statusPushed(2);
  monitor.finish({ kind: 'downloaded' });
  monitor.finish({ kind: 'failed', code: 'download-failed', error: 'late' });
  monitor.progress(at(99));
  t.mock.timers.tick(60_000);

  assert.deepEqual(stalls, [10_000, 45_000]);
  assert.deepEqual(
    lines.map((line) => line.replace(/ transferred=.*? speed=\S+ B\/s/, '')),
    [
      'download started: version=1.4.0 total=2.0 KB (2000 B) file=d.test/app.zip',
      'download progress: 5.0% elapsed=0.0s events=1',
      'download progress: 10.0% elapsed=0.0s events=3',
      'download progress: 35.0% elapsed=0.0s events=4',
      'download quiet: no progress for 10.0s (36.0%) elapsed=10.0s events=5',
      'download quiet: no progress for 20.0s (36.0%) elapsed=20.0s events=5',
      'download quiet: no progress for 30.0s (36.0%) elapsed=30.0s events=5',
      'download progress resumed after 35.0s without progress',
      'download progress: 37.0% elapsed=35.0s events=6',
      'download quiet: no progress for 10.0s (37.0%) elapsed=45.0s events=6',
      'download finished: version=1.4.0 elapsed=45.0s size=2.0 KB (2000 B) avg=44 B/s; progress events received=6, status pushes to windows=2',
    ],
  );
});
