import assert from 'node:assert/strict';
import { readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith, readText, writeFiles } from '../../../tests/support/folder.ts';
import { persistentPartitionName } from './partition-names.ts';
import { BrowserPartitionStore } from './partition-store.ts';

const ANN = { kind: 'user', id: 'ann' } as const;
const BEN = { kind: 'user', id: 'ben' } as const;
const RECORD = 'sidebar-browser-partitions.json';

function createFolder(t: TestContext, files: Readonly<Record<string, string>> = {}) {
  const directory = folderWith(t, { 'Partitions/other/kept': '', ...files });
  const logLines: string[] = [];
  const store = () =>
    new BrowserPartitionStore(directory, (message) => void logLines.push(message));
  /** Creates the folder of a partition, as a guest would. Returns its name. */
  async function createPartition(of: BrowserPartitionStore): Promise<string> {
    const scope = await of.scope();
    assert.ok(scope.kind === 'persistent');
    const name = persistentPartitionName(scope, 'cwd:/work').replace('persist:', '');
    writeFiles(directory, { [`Partitions/${name}/Cookies`]: 'a=b' });
    return name;
  }
  return {
    directory,
    logLines,
    store,
    createPartition,
    names: () => readdirSync(join(directory, 'Partitions')).sort(),
  };
}

test('keeps the logins of the same user and deletes those of others', async (t) => {
  const { directory, store, createPartition, names, logLines } = createFolder(t);
  const first = store();
  assert.deepEqual(await first.scope(), { kind: 'closed' });
  void first.adopt(ANN);
  const ofAnn = await createPartition(first);
  assert.match(ofAnn, /^zavro-browser-[\da-f]{12}-[\da-f]{8}-[\da-f]{12}$/);
  assert.deepEqual(Object.keys(JSON.parse(readText(directory, RECORD))), [
    'version',
    'user',
    'slot',
  ]);

  const afterRestart = store();
  await afterRestart.adopt(ANN);
  assert.equal(await createPartition(afterRestart), ofAnn);
  await afterRestart.adopt(BEN);
  assert.deepEqual(names(), ['other']);

  await afterRestart.adopt(ANN);
  assert.notEqual(await createPartition(afterRestart), ofAnn);
  await afterRestart.forget();
  assert.deepEqual([names(), await afterRestart.scope()], [['other'], { kind: 'closed' }]);
  assert.deepEqual(await afterRestart.adopt({ kind: 'unknown-user' }), { kind: 'ephemeral' });
  assert.deepEqual(readdirSync(directory), ['Partitions']);
  assert.deepEqual(logLines, []);
});

test('deletes all partitions if the owner record is invalid', async (t) => {
  const { store, names, logLines } = createFolder(t, {
    [RECORD]: '{"version":1,"user":"ann"}',
    'Partitions/zavro-browser-1/Cookies': '',
  });
  await store().adopt(ANN);
  assert.deepEqual(names(), ['other']);
  assert.match(logLines.join(), /unreadable; treating every partition as foreign$/);
});

test('deletes links, but nothing that they point to', async (t) => {
  const elsewhere = folderWith(t, { 'zavro-browser-1/kept': '' });
  const { directory, store, names, logLines } = createFolder(t);
  const partitions = join(directory, 'Partitions');
  symlinkSync(elsewhere, join(partitions, 'zavro-browser-link'));
  writeFileSync(join(partitions, 'zavro-browser-file'), '');
  await store().forget();
  assert.deepEqual([names(), logLines], [['other'], []]);

  renameSync(partitions, join(directory, 'moved'));
  symlinkSync(elsewhere, partitions);
  await store().forget();
  assert.deepEqual(readdirSync(elsewhere), ['zavro-browser-1']);
  assert.match(logLines.join(), /not a plain directory/);
});

test('offers no partition if the owner record cannot be written', async (t) => {
  const { directory, store } = createFolder(t);
  const blocked = new BrowserPartitionStore(join(directory, 'Partitions/other/kept'), () => {});
  await assert.rejects(blocked.adopt(ANN));
  assert.deepEqual(await blocked.scope(), { kind: 'closed' });
  // A failure must not block later changes.
  await blocked.forget();
  assert.equal((await store().adopt(ANN)).kind, 'persistent');
});
