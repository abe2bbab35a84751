import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { truncate, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { sha256Of } from '../../common/sha256.ts';
import type { NetworkFetch } from '../../platform/index.ts';
import { ownerFolder } from '../spaces/owner.ts';
import { createTestOwner } from '../test-owner.ts';
import { createMyFilesCache } from './cache.ts';
import { cacheName, evict } from './cache-folder.ts';

const MEI = { slug: 'juniper', userId: 'mei' };
const GIBIBYTE = 1024 ** 3;

test('downloads a file once for several callers, and again if the copy was changed', async (t) => {
  const { cache, requests, copies } = start(t);
  const [first, second] = await Promise.all([cache.ensure(PLAN), cache.ensure(PLAN)]);
  assert.ok(first.kind === 'ok' && !first.hit);
  assert.deepEqual(second, first);
  assert.equal(readFileSync(first.path, 'utf8'), 'plan');
  assert.deepEqual(await cache.ensure(PLAN), { ...first, hit: true });
  writeFileSync(first.path, 'plot');
  assert.deepEqual(await cache.ensure(PLAN), first);
  assert.deepEqual(await cache.ensure(PLAN), { ...first, hit: true });
  assert.equal(requests.length, 2);

  // A file without a hash, and an empty file.
  assert.equal((await cache.ensure({ ...PLAN, sha256: null })).kind, 'ok');
  const empty = { id: 'empty', byteSize: 0, sha256: sha256Of('') };
  assert.equal((await cache.ensure(empty)).kind, 'ok');
  assert.equal(copies().length, 3);
  await cache.forget(['plan']);
  assert.deepEqual(copies(), [cacheName(empty)]);
});

test('deletes the copy after a failed download', async (t) => {
  const breaking = () =>
    new ReadableStream({
      pull: (body) => body.error(new Error('reset')),
    });
  const cases: readonly (readonly [expected: string, respond: () => Response, url?: string])[] = [
    ['download-incomplete', () => new Response('plans')],
    ['download-incomplete', () => new Response('pla')],
    ['download-incomplete', () => new Response('plot')],
    ['download-incomplete', () => new Response('plan', { headers: { 'content-length': '5' } })],
    ['storage-unavailable', () => new Response('plan', { status: 403 })],
    ['offline', () => new Response(breaking())],
    ['offline', () => assert.fail('no connection')],
    ['failed', () => new Response('plan'), 'file:///etc/passwd'],
    // The app server must not reach other programs on the user's computer, not even by a redirect.
    ['failed', () => new Response('plan'), 'http://127.0.0.1:8080/plan'],
    ['offline', () => Response.redirect('http://localhost:8080/plan')],
  ];
  for (const [expected, respond, url] of cases) {
    const { cache, copies } = start(t, { request: async () => respond(), url });
    assert.deepEqual(await cache.ensure(PLAN), { kind: expected }, String(respond));
    assert.deepEqual(copies(), []);
  }
});

test('ends a download that stalls, or whose user has signed out', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const halves = Promise.withResolvers<ReadableStreamDefaultController<Uint8Array>>();
  const silent: NetworkFetch = async (_url, { signal } = {}) =>
    new Response(
      new ReadableStream({
        start(body) {
          body.enqueue(Buffer.from('pl'));
          signal?.addEventListener('abort', () => body.error(signal.reason));
          halves.resolve(body);
        },
      }),
    );
  const stalled = start(t, { request: silent });
  const late = stalled.cache.ensure(PLAN);
  const body = await halves.promise;
  while (stalled.copies().length === 0) await setImmediate();
  t.mock.timers.tick(59_000);
  body.enqueue(Buffer.from('a'));
  await setImmediate();
  t.mock.timers.tick(59_000);
  assert.equal(stalled.copies().length, 1);
  t.mock.timers.tick(1000);
  assert.deepEqual(await late, { kind: 'offline' });

  const left = start(t, { request: silent });
  const unwanted = left.cache.ensure(PLAN);
  while (left.copies().length === 0) await setImmediate();
  await left.cache.discard();
  assert.deepEqual(left.copies(), []);
  assert.deepEqual(await unwanted, { kind: 'signed-out' });

  // Another user signs in before `discard` is called.
  const changed = start(t, {
    async request() {
      changed.signInAs('jonas');
      return new Response('plan');
    },
  });
  assert.deepEqual(await changed.cache.ensure(PLAN), { kind: 'signed-out' });
  assert.deepEqual(changed.copies(), []);
  changed.signInAs(null);
  assert.deepEqual(await changed.cache.ensure(PLAN), { kind: 'signed-out' });
});

test('deletes the copies that were not used for the longest time, and incomplete ones of an earlier run', async (t) => {
  const directory = folderOf(t);
  const mine = join(directory, ownerFolder(MEI));
  const place = async (folder: string, name: string, size: number, usedAt: number) => {
    mkdirSync(join(directory, folder), { recursive: true });
    const path = join(directory, folder, name);
    writeFileSync(path, '');
    await truncate(path, size);
    await utimes(path, usedAt, usedAt);
  };
  await place('colleague', 'oldest', GIBIBYTE / 2, 1000);
  await place(mine.slice(directory.length), 'older', GIBIBYTE / 2 - 4, 2000);
  await place('colleague', 'newer', 8, 3000);
  await place('colleague', 'half.0123.part', GIBIBYTE, 1);
  const { cache, copies } = start(t, { directory });
  assert.equal((await cache.ensure(PLAN)).kind, 'ok');
  assert.deepEqual(copies(), [cacheName(PLAN), 'newer', 'older'].sort());

  // A file that exceeds the limit on its own is kept alone.
  await place('colleague', 'film', 1.5 * GIBIBYTE, 4000);
  await evict(directory, join(directory, 'colleague', 'film'), assert.fail);
  assert.deepEqual(copies(), ['film']);
});

const PLAN = { id: 'plan', byteSize: 4, sha256: sha256Of('plan') };
const CONTENTS: Readonly<Record<string, string>> = { plan: 'plan', empty: '' };

function start(
  t: TestContext,
  options: {
    readonly request?: NetworkFetch;
    readonly url?: string | undefined;
    readonly directory?: string;
  } = {},
) {
  const { directory = folderOf(t), url } = options;
  const requests: string[] = [];
  const { owner, signInAs } = createTestOwner();
  const cache = createMyFilesCache({
    client: {
      owner,
      async call(_method, [id]) {
        return {
          kind: 'ok',
          value: { status: 200, body: { url: url ?? `https://storage.test/${id}` } },
        };
      },
    },
    async request(address, init) {
      requests.push(address);
      if (options.request) return options.request(address, init);
      return new Response(CONTENTS[address.slice('https://storage.test/'.length)]);
    },
    appOrigin: 'https://app.test',
    directory,
    space: 'my-files',
    log() {},
  });
  return {
    cache,
    requests,
    signInAs,
    copies: () =>
      readdirSync(directory, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ name }) => name)
        .sort(),
  };
}

function folderOf(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-cache-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}
