import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { myFilesChannels } from '../page-api.ts';
import type { MyFileNode } from '../records.ts';
import { createMyFilesFetch, type MyFilesFetchOptions } from './fetch.ts';
import { registerMyFilesFetchIpcHandlers } from './page-requests.ts';

const MEBIBYTE = 1024 * 1024;

test('a page reads a whole file or a part, and files that are too large are not downloaded', async (t) => {
  const { read, downloads } = start(t);
  const result = { kind: 'ok', name: 'digits.txt', size: 10 };
  const part = async (...values: readonly unknown[]) => {
    const { bytes, ...rest } = Object(await read('digits', ...values));
    return [String(bytes), rest];
  };
  assert.deepEqual(await part(10, 'whole'), ['0123456789', { ...result, truncated: false }]);
  assert.deepEqual(await part(4, 'head', 3), ['3456', { ...result, truncated: true }]);
  assert.deepEqual(await part(4, 'head', 8), ['89', { ...result, truncated: false }]);
  assert.deepEqual(await part(4, 'head', 20), ['', { ...result, truncated: false }]);
  assert.equal(downloads(), 4);
  const tooLarge = { kind: 'too-large', size: 10, maxBytes: 9 };
  assert.deepEqual(await read('digits', 9, 'whole', 0), tooLarge);
  assert.deepEqual(await read('unmeasured', 9, 'whole'), { kind: 'failed' });
  assert.deepEqual(await read('unknown', 9, 'whole'), { kind: 'not-found' });
  assert.equal(downloads(), 4);
  assert.deepEqual(await read('lost', 10, 'whole'), { kind: 'read-failed' });
  assert.deepEqual(await read('lost', 10, 'head'), { kind: 'read-failed' });
});

test('refuses invalid requests of a page with a reason', async (t) => {
  const { read } = start(t);
  const cases: readonly (readonly [message: string, ...values: readonly unknown[]])[] = [
    ['Read mode must be whole or head.', '', 10, 'all', 0],
    ['File id is required.', '', 0, 'whole', 0],
    ...[0, 1.5, '9', 100 * MEBIBYTE + 1].map(
      (limit) =>
        ['maxBytes must be an integer between 1 and 104857600.', 'digits', limit, 'whole'] as const,
    ),
    ...[
      ['whole', 5],
      ['head', -1],
      ['head', null],
    ].map(
      ([mode, offset]) =>
        [
          'Read offset must be a non-negative integer, and only for a head read.',
          'digits',
          10,
          mode,
          offset,
        ] as const,
    ),
  ];
  for (const [message, ...values] of cases) await assert.rejects(read(...values), { message });
});

test('saves a file where the user wants it, and keeps the existing file if that fails', async (t) => {
  const { download, folder, downloads, choose } = start(t);
  assert.deepEqual(await download('digits'), { kind: 'cancelled' });
  assert.equal(downloads(), 0);
  const target = join(folder, 'mine.txt');
  writeFileSync(target, 'old');
  choose(target);
  assert.deepEqual(await download('lost'), { kind: 'write-failed' });
  assert.equal(readFileSync(target, 'utf8'), 'old');
  assert.deepEqual(await download('digits'), { kind: 'ok', name: 'mine.txt' });
  assert.equal(readFileSync(target, 'utf8'), '0123456789');
});

test('a slow listing does not hold up a file that is already on this computer', async (t) => {
  const { download, folder, choose } = start(t, { list: () => new Promise(() => {}) });
  choose(join(folder, 'mine.txt'));
  const started = performance.now();
  assert.deepEqual(await download('digits'), { kind: 'ok', name: 'mine.txt' });
  assert.ok(performance.now() - started < 5000);
});

test('marks what colleagues have sent, but saves it even if the disk supports no marks', async (t) => {
  for (const [space, expected] of [
    ['team-space', ['mine.txt']],
    ['my-files', []],
  ] as const) {
    const { download, folder, marked, choose } = start(t, {}, space);
    choose(join(folder, 'mine.txt'));
    assert.deepEqual(await download('digits'), { kind: 'ok', name: 'mine.txt' });
    assert.deepEqual(marked, expected);
  }
});

function start(
  t: TestContext,
  service: Partial<MyFilesFetchOptions['service']> = {},
  space: MyFilesFetchOptions['space'] = 'my-files',
) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-fetch-'));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'digits'), '0123456789');
  const sizes = new Map([
    ['digits', 10],
    ['lost', 10],
    ['unmeasured', null],
  ]);
  let target: string | undefined;
  let downloads = 0;
  const marked: string[] = [];
  const fetch = createMyFilesFetch({
    service: {
      list: async () => ({ kind: 'failed' }),
      async file(id) {
        const byteSize = sizes.get(id);
        if (byteSize === undefined) return { kind: 'not-found' };
        return {
          kind: 'ok',
          value: { id, name: `${id}.txt`, byteSize, sha256: null } as MyFileNode,
        };
      },
      ...service,
    },
    cache: {
      async ensure({ id, byteSize: size }) {
        downloads += 1;
        return { kind: 'ok', path: join(folder, id), size, hit: true };
      },
    },
    pickSaveLocation: async () => target,
    async markOrigin(path) {
      marked.push(basename(path));
      throw new Error('The disk supports no marks.');
    },
    space,
    log() {},
  });
  const handlers = new Map<string, (values: readonly unknown[]) => unknown>();
  const requests = {
    handle: ({ channel }, handler) =>
      void handlers.set(channel, (values) => handler(values, Object(undefined))),
  } as PageRequestRegistry;
  registerMyFilesFetchIpcHandlers(requests, myFilesChannels, fetch, () => null);
  const ask =
    (action: string) =>
    async (...values: readonly unknown[]) =>
      handlers.get(`library:my-files:${action}`)?.(values);
  return {
    folder,
    read: ask('read'),
    download: ask('download'),
    downloads: () => downloads,
    marked,
    choose(path: string) {
      target = path;
    },
  };
}
