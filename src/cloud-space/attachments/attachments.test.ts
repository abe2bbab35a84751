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
import { quarantineValue } from './origin-marker.ts';
import { createTempFolder } from './temp-folder.ts';

const MEBIBYTE = 1024 * 1024;

type Content = ConstructorParameters<typeof Response>[0];

function atWork(
  t: TestContext,
  content: (signal?: AbortSignal) => Content | Promise<Content>,
  headers: Record<string, string> = {},
) {
  const folder = folderWith(t, { 'target/a.txt': 'older', 'target/a (1).txt': 'older' });
  const temp = join(folder, 'temp');
  const asked: string[] = [];
  const server = createScriptedServer(() => [
    201,
    { attachment: { id: 'new', fileName: 'big.bin', size: 1 } },
  ]);
  const attachments = createCloudSpaceAttachments({
    access: {
      ...server.access,
      async fetch(url, { signal } = {}) {
        asked.push(url.replace(/.*\/api/, ''));
        return new Response(await content(signal), { headers });
      },
    },
    tempFolder: createTempFolder(temp),
    markOrigin: undefined,
    log() {},
  });
  return { attachments, folder, temp, target: join(folder, 'target'), asked, server };
}

test('a file that is only looked at comes once, and cannot be changed there by mistake', async (t) => {
  const { attachments, temp, asked } = atWork(t, () => 'plan');
  const first = await attachments.downloadAttachment('a/1', { fileName: '../CON.txt' });
  assert.ok(first.kind === 'ok');
  assert.equal(first.value.fileName, '_CON.txt');
  assert.equal(readText(temp, '_CON.txt'), 'plan');
  assert.deepEqual(await attachments.downloadAttachment('a/1', { fileName: 'other.txt' }), first);
  assert.deepEqual(asked, ['/attachments/a%2F1?download=1']);
  if (process.platform !== 'win32') {
    assert.equal(statSync(temp).mode & 0o777, 0o700);
    assert.equal(statSync(first.value.path).mode & 0o222, 0);
  }
});

test('a file may lie at another server, which does not get the token', async (t) => {
  const { server, temp } = atWork(t, () => '');
  const asked: unknown[] = [];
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
      async fetch(url, { headers, redirect } = {}) {
        assert.equal(redirect, 'manual');
        asked.push([url, headers?.authorization]);
        const target = redirects.get(url);
        return target === undefined
          ? new Response('plan', { headers: { 'content-type': 'image/png' } })
          : Response.redirect(target, 302);
      },
    },
    tempFolder: createTempFolder(temp),
    markOrigin: undefined,
    log() {},
  });
  assert.equal((await attachments.previewAttachment('a')).kind, 'ok');
  assert.deepEqual(asked.splice(0), [
    ['https://app.test/s/juniper/api/attachments/a', 'Bearer token'],
    ['https://app.test/files/a', 'Bearer token'],
    ['https://storage.test/a', undefined],
    ['https://app.test/public/a', undefined],
  ]);
  assert.equal((await attachments.previewAttachment('local')).kind, 'offline');
  assert.equal(asked.splice(0).length, 1);
  assert.equal((await attachments.previewAttachment('endless')).kind, 'offline');
  assert.ok(asked.length < 20);
});

test('a file never takes the place of another, and leaves nothing when it does not come whole', async (t) => {
  let content: () => Content = () => 'new';
  const { attachments, target, server } = atWork(t, () => content());
  const options = { targetDir: target, fileName: 'a.txt' };
  const stored = await attachments.downloadAttachment('a', options);
  assert.ok(stored.kind === 'ok');
  assert.equal(stored.value.fileName, 'a (2).txt');
  assert.equal(readText(target, 'a.txt'), 'older');

  const before = readdirSync(target);
  const inPieces = (pieces: number, end: (stream: ReadableStreamDefaultController) => void) =>
    new ReadableStream({
      pull(stream) {
        // Until it is whole, nothing bears its name.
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
    [() => inPieces(2, (stream) => stream.error(new Error('Lost'))), 'offline'],
    [() => inPieces(101, (stream) => stream.close()), 'failed'],
    [
      () =>
        inPieces(2, (stream) => {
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

test('a file that does not come to its end is given up, and waits for no quit', async (t) => {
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
    const { attachments, target, asked } = atWork(t, content);
    const before = readdirSync(target);
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const answer = attachments.downloadAttachment('a', { targetDir: target });
    const isBegun = () => (seconds === 20 ? asked.length > 0 : readdirSync(target).length > 2);
    while (!isBegun()) await nextTurn();
    t.mock.timers.tick(seconds * 1000 - 1);
    assert.equal(await Promise.race([answer, nextTurn('waits')]), 'waits');
    t.mock.timers.tick(1);
    assert.deepEqual(await answer, { kind: 'offline' });
    assert.deepEqual(readdirSync(target), before);
    t.mock.timers.reset();
  }

  const { attachments, target } = atWork(t, endless);
  const before = readdirSync(target);
  const answer = attachments.downloadAttachment('a', { targetDir: target });
  while (readdirSync(target).length === before.length) await nextTurn();
  await attachments.stop();
  assert.deepEqual(readdirSync(target), before);
  assert.deepEqual(await answer, { kind: 'offline' });
});

test('nobody can lead the files elsewhere that are only looked at', {
  skip: process.platform === 'win32',
}, async (t) => {
  const { attachments, temp, target } = atWork(t, () => 'secret');
  symlinkSync(target, temp);
  assert.deepEqual(await attachments.downloadAttachment('a'), { kind: 'failed' });
  attachments.clearTempDirSync();
  assert.equal(readdirSync(target).length, 2);
});

test('only pictures are shown', async (t) => {
  const cases = [
    ['IMAGE/PNG; charset=x', 'ok'],
    ['image/svg+xml', 'failed'],
    ['text/html', 'failed'],
  ] as const;
  for (const [type, kind] of cases) {
    const { attachments } = atWork(t, () => 'bytes', { 'content-type': type });
    const preview = await attachments.previewAttachment('a');
    assert.equal(preview.kind, kind);
    if (preview.kind === 'ok') assert.equal(preview.value.mimeType, 'image/png');
  }
});

test('a file of 25 MiB is sent, and a larger one not even begun', async (t) => {
  const { attachments, folder, server } = atWork(t, () => '');
  const path = join(folder, 'big.bin');
  const file = { path, fileName: 'big.bin', mimeType: 'application/octet-stream' };
  writeFileSync(path, '');
  truncateSync(path, 25 * MEBIBYTE + 1);
  assert.deepEqual(await attachments.uploadAttachment('c1', file), { kind: 'too-large' });
  assert.equal(server.asked.length, 0);
  truncateSync(path, 25 * MEBIBYTE);
  assert.equal((await attachments.uploadAttachment('c1', file)).kind, 'ok');
  assert.equal(server.asked.length, 1);
});

test('sends no file from a folder that a link has replaced since the file was chosen', async (t) => {
  const { attachments, folder, server } = atWork(t, () => '');
  const path = join(folder, 'target', 'a.txt');
  const file = { path, fileName: 'a.txt', mimeType: 'text/plain' };
  assert.equal((await attachments.uploadAttachment('c1', file)).kind, 'ok');
  renameSync(join(folder, 'target'), join(folder, 'moved'));
  symlinkSync(join(folder, 'moved'), join(folder, 'target'), 'junction');
  assert.deepEqual(await attachments.uploadAttachment('c1', file), { kind: 'failed' });
  assert.equal(server.asked.length, 1);
});

test('macOS is told when a file came, and by which program', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_700_000_000_500 });
  assert.equal(quarantineValue('A;B'), '0081;6553f100;A B;');
});
