import assert from 'node:assert/strict';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  folderWith,
  readText,
  withUnreadableFiles,
  writeFiles,
} from '../../../tests/support/folder.ts';
import type { MyFileNode, MyFilesListing } from '../records.ts';
import { createMyFilesOfflineStore } from './offline-store.ts';

const MEI = { slug: 'juniper', userId: 'mei' };
const ANN = { slug: 'juniper', userId: 'ann' };
const NODE: MyFileNode = {
  id: 'a',
  kind: 'file',
  parentId: null,
  name: 'a',
  byteSize: 1,
  mimeType: null,
  sha256: null,
  createdAt: 'then',
  updatedAt: 'then',
};
const LISTING: MyFilesListing = {
  nodes: Array.from({ length: 201 }, (_, index) => ({ ...NODE, id: `${index}` })),
  usage: { usedBytes: 1, quotaBytes: 2, maxFileBytes: 0 },
  canWrite: true,
};
const LIST = 'my-files/offline-list.json';
const COPY = 'my-files/cache/copy';
const stays = () => true;

function openStore(t: TestContext, files: Readonly<Record<string, string>> = {}) {
  const folder = folderWith(t, files);
  const log: string[] = [];
  const store = createMyFilesOfflineStore({
    directory: join(folder, 'my-files'),
    label: 'my-files',
    log: (line) => log.push(line),
  });
  return { folder, store, log, has: (path: string) => existsSync(join(folder, path)) };
}

test('removes the unfinished list of a killed app', (t) => {
  const unfinished = `${LIST}.0e0b0b7a-1c1f-4f0e-9d5b-2f6f3a3f9a10.tmp`;
  const { has } = openStore(t, { [LIST]: '{}', [unfinished]: '{"nodes":[' });
  assert.deepEqual([LIST, unfinished].map(has), [true, false]);
});

test('returns the last listing, but only to its owner', async (t) => {
  const { folder, store, log } = openStore(t);
  assert.equal(await store.read(MEI), null);
  void store.save(MEI, LISTING, stays);
  assert.deepEqual((await store.read(MEI))?.listing, LISTING);
  assert.equal(await store.read(ANN), null);
  assert.equal(await store.read({ slug: 'juniper' }), null);
  assert.deepEqual(readdirSync(store.directory), ['offline-list.json']);

  // The owner changes while the operation waits for its turn.
  let isHere = true;
  const cleared = store.clear();
  const saved = store.save(MEI, LISTING, () => isHere);
  isHere = false;
  await Promise.all([cleared, saved, store.save({ slug: 'juniper' }, LISTING, stays)]);
  assert.equal(existsSync(store.directory), false);

  writeFiles(folder, { [LIST]: '{' });
  assert.equal(await store.read(MEI), null);
  assert.deepEqual(log, ['[library] my-files offline list is not JSON; ignored']);
});

test('keeps the folder for its owner, and deletes it for anybody else', async (t) => {
  const listOf = (owner: unknown) => JSON.stringify({ version: 2, owner });
  const cases = [
    ['no list', undefined, true],
    ['their own, of another version', listOf(MEI), true],
    ['a colleague’s', listOf(ANN), false],
    ['damaged', '{', false],
    ['no object', '[]', false],
  ] as const;
  for (const [name, list, isKept] of cases) {
    const { store, has } = openStore(t, { [COPY]: 'x', ...(list && { [LIST]: list }) });
    await store.retainOnly(MEI);
    assert.equal(has(COPY), isKept, name);
    assert.equal(await store.read(MEI), null);
  }
});

test('never uses files of a former owner that could not be deleted', async (t) => {
  const { folder, store, log, has } = openStore(t, { [COPY]: 'x' });
  await store.save(MEI, LISTING, stays);
  await withUnreadableFiles(folder, ['my-files/cache'], async () => {
    await store.clear();
    await store.save(ANN, LISTING, stays);
  });
  assert.equal(JSON.parse(readText(folder, LIST)).owner.userId, 'mei');
  const failure = '[library] could not clear my-files local data (EACCES)';
  assert.deepEqual(log, [failure, failure]);

  await store.save(ANN, LISTING, stays);
  assert.equal(has(COPY), false);
  assert.deepEqual((await store.read(ANN))?.listing, LISTING);
});
