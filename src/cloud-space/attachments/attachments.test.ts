import assert from 'node:assert/strict';
import {
  readdirSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { folderWith, readText } from '../../../tests/support/folder.ts';
import { createScriptedServer } from '../test-server.ts';
import { createCloudSpaceAttachments } from './attachments.ts';
import { createTempFolder } from './temp-folder.ts';

const MEBIBYTE = 1024 * 1024;

type Content = ConstructorParameters<typeof Response>[0];

function setUp(
  t: TestContext,
  content: (signal?: AbortSignal) => Content | Promise<Content>,
  headers: Record<string, string> = {},
) {
  const folder = folderWith(t, { 'target/a.txt': 'older', 'target/a (1).txt': 'older' });
  const temp = join(folder, 'temp');
  const requests: string[] = [];
  const server = createScriptedServer(() => [
    201,
    { attachment: { id: 'new', fileName: 'big.bin', size: 1 } },
  ]);
  const attachments = createCloudSpaceAttachments({
    access: {
      ...server.access,
      async request(url, options = {}) {
        if (options.method === 'POST') return server.access.request(url, options);
        const { signal } = options;
        requests.push(url.replace(/.*\/api/, ''));
        return new Response(await content(signal), { headers });
      },
    },
    tempFolder: createTempFolder(temp),
    markOrigin: async () => {},
    log() {},
  });
  return { attachments, folder, temp, target: join(folder, 'target'), requests, server };
}

test('downloads a file for viewing only once, and makes it read-only', async (t) => {
  const { attachments, temp, requests } = setUp(t, () => 'plan');
  const first = await attachments.downloadAttachment('a/1', { fileName: '../CON.txt' });
  assert.ok(first.kind === 'ok');
  assert.equal(first.value.fileName, '_CON.txt');
  assert.equal(readText(temp, '_CON.txt'), 'plan');
  assert.deepEqual(await attachments.downloadAttachment('a/1', { fileName: 'other.txt' }), first);
  assert.deepEqual(requests, ['/attachments/a%2F1?download=1']);
  if (process.platform !== 'win32') {
    assert.equal(statSync(temp).mode & 0o777, 0o700);
    assert.equal(statSync(first.value.path).mode & 0o222, 0);
  }
});

test('follows redirects to another server without the access token', async (t) => {
  const { server, temp } = setUp(t, () => '');
  const requests: unknown[] = [];
  const redirects = new Map([
    ['https://app.test/s/juniper/api/attachments/a', 'https://app.test/files/a'],
    ['https://app.test/files/a', 'https://storage.test/a'],
    ['https://storage.test/a', 'https://app.test/public/a'],
    ['https://app.test/s/juniper/api/attachments/local', 'http://127.0.0.1:631/admin'],
    ['https://app.test/s/juniper/api/attachments/endless', 'https://app.test/endless'],
    ['https://app.test/endless', 'https://app.test/endless'],
  ]);
  const attachments = createCloudSpaceAttachments({
    access: {
      ...server.access,
      async request(url, { headers, redirect } = {}) {
        assert.equal(redirect, 'manual');
        requests.push([url, headers?.authorization]);
        const target = redirects.get(url);
        return target === undefined
          ? new Response('plan', { headers: { 'content-type': 'image/png' } })
          : Response.redirect(target, 302);
      },
    },
    tempFolder: createTempFolder(temp),
    markOrigin: async () => {},
    log() {},
  });
  assert.equal((await attachments.previewAttachment('a')).kind, 'ok');
  assert.deepEqual(requests.splice(0), [
    ['https://app.test/s/juniper/api/attachments/a', 'Bearer token'],
    ['https://app.test/files/a', 'Bearer token'],
    ['https://storage.test/a', undefined],
    ['https://app.test/public/a', undefined],
  ]);
  assert.equal((await attachments.previewAttachment('local')).kind, 'offline');
  assert.equal(requests.splice(0).length, 1);
  assert.equal((await attachments.previewAttachment('endless')).kind, 'offline');
  assert.ok(requests.length < 20);
});

test('replaces no existing file, and removes incomplete downloads', async (t) => {
  let content: () => Content = () => 'new';
  const { attachments, target, server } = setUp(t, () => content());
  const options = { targetDir: target, fileName: 'a.txt' };
  const stored = await attachments.downloadAttachment('a', options);
  assert.ok(stored.kind === 'ok');
  assert.equal(stored.value.fileName, 'a (2).txt');
  assert.equal(readText(target, 'a.txt'), 'older');

  const before = readdirSync(target);
  const streamOf = (pieces: number, end: (stream: ReadableStreamDefaultController) => void) =>
    new ReadableStream({
      pull(stream) {
        // An incomplete file must not have the final name.
        assert.deepEqual(
          readdirSync(target).filter((name) => !name.startsWith('.')),
          before,
        );
        if (pieces === 0) end(stream);
        else stream.enqueue(new Uint8Array(MEBIBYTE));
        pieces -= 1;
      },
    });
  const cases = [
    [() => streamOf(2, (stream) => stream.error(new Error('Lost'))), 'offline'],
    [() => streamOf(101, (stream) => stream.close()), 'failed'],
    [
      () =>
        streamOf(2, (stream) => {
          server.beginSignOut();
          stream.close();
        }),
      'signed-out',
    ],
  ] as const;
  for (const [body, kind] of cases) {
    content = body;
    assert.deepEqual(await attachments.downloadAttachment('b', options), { kind });
    assert.deepEqual(readdirSync(target), before);
  }
});

test('does not take the sign-in page of a network for a file', async (t) => {
  const headers = { 'content-type': 'text/html; charset=utf-8' };
  const download = async (more?: Record<string, string>) => {
    const { attachments, target } = setUp(t, () => '<h1>Welcome</h1>', { ...headers, ...more });
    const { kind } = await attachments.downloadAttachment('a', { targetDir: target });
    return [kind, readdirSync(target).length];
  };
  assert.deepEqual(await download(), ['offline', 2]);
  // A colleague's file, however, may be a web page.
  const disposition = 'attachment; filename="welcome.html"';
  assert.deepEqual(await download({ 'content-disposition': disposition }), ['ok', 3]);
});

test('aborts a download that takes too long, and at quit', async (t) => {
  const aborted = (signal?: AbortSignal) =>
    new Promise<never>((_, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason));
    });
  const endless = (signal?: AbortSignal) =>
    new ReadableStream({
      start: (stream) => void aborted(signal).catch((why) => stream.error(why)),
    });
  for (const [content, seconds] of [
    [aborted, 20],
    [endless, 600],
  ] as const) {
    const { attachments, target, requests } = setUp(t, content);
    const before = readdirSync(target);
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const result = attachments.downloadAttachment('a', { targetDir: target });
    const hasBegun = () => (seconds === 20 ? requests.length > 0 : readdirSync(target).length > 2);
    while (!hasBegun()) await nextTurn();
    t.mock.timers.tick(seconds * 1000 - 1);
    assert.equal(await Promise.race([result, nextTurn('pending')]), 'pending');
    t.mock.timers.tick(1);
    assert.deepEqual(await result, { kind: 'offline' });
    assert.deepEqual(readdirSync(target), before);
    t.mock.timers.reset();
  }

  const { attachments, target } = setUp(t, endless);
  const before = readdirSync(target);
  const result = attachments.downloadAttachment('a', { targetDir: target });
  while (readdirSync(target).length === before.length) await nextTurn();
  await attachments.stop();
  assert.deepEqual(readdirSync(target), before);
  assert.deepEqual(await result, { kind: 'offline' });
});

test('refuses to use a link as the temporary folder', {
  skip: process.platform === 'win32',
}, async (t) => {
  const { attachments, temp, target } = setUp(t, () => 'secret');
  symlinkSync(target, temp);
  assert.deepEqual(await attachments.downloadAttachment('a'), { kind: 'failed' });
  attachments.clearTempDirSync();
  assert.equal(readdirSync(target).length, 2);
});

test('shows previews of images only', async (t) => {
  const cases = [
    ['IMAGE/PNG; charset=x', 'ok'],
    ['image/svg+xml', 'failed'],
    ['text/html', 'failed'],
  ] as const;
  for (const [type, kind] of cases) {
    const { attachments } = setUp(t, () => 'bytes', { 'content-type': type });
    const preview = await attachments.previewAttachment('a');
    assert.equal(preview.kind, kind);
    if (preview.kind === 'ok') assert.equal(preview.value.mimeType, 'image/png');
  }
});

test('uploads a file of 25 MiB, and refuses a larger one', async (t) => {
  const { attachments, folder, server } = setUp(t, () => '');
  const path = join(folder, 'big.bin');
  const file = { path, fileName: 'big.bin', mimeType: 'application/octet-stream' };
  writeFileSync(path, '');
  truncateSync(path, 25 * MEBIBYTE + 1);
  assert.deepEqual(await attachments.uploadAttachment('c1', file), { kind: 'too-large' });
  assert.equal(server.requests.length, 0);
  truncateSync(path, 25 * MEBIBYTE);
  assert.equal((await attachments.uploadAttachment('c1', file)).kind, 'ok');
  assert.equal(server.requests.length, 1);
});

test('refuses to upload a file after a link has replaced its folder', async (t) => {
  const { attachments, folder, server } = setUp(t, () => '');
  const path = join(folder, 'target', 'a.txt');
  const file = { path, fileName: 'a.txt', mimeType: 'text/plain' };
  assert.equal((await attachments.uploadAttachment('c1', file)).kind, 'ok');
  renameSync(join(folder, 'target'), join(folder, 'moved'));
  symlinkSync(join(folder, 'moved'), join(folder, 'target'), 'junction');
  assert.deepEqual(await attachments.uploadAttachment('c1', file), { kind: 'failed' });
  assert.equal(server.requests.length, 1);
});
