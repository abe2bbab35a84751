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

function prepare(t: TestContext, files: Readonly<Record<string, string>> = {}) {
  const directory = folderWith(t, { 'Partitions/other/kept': '', ...files });
  const lines: string[] = [];
  const store = () => new BrowserPartitionStore(directory, (message) => void lines.push(message));
  /** As a guest leaves it. */
  async function visit(of: BrowserPartitionStore): Promise<string> {
    const scope = await of.scope();
    assert.ok(scope.kind === 'persistent');
    const name = persistentPartitionName(scope, 'cwd:/work').replace('persist:', '');
    writeFiles(directory, { [`Partitions/${name}/Cookies`]: 'a=b' });
    return name;
  }
  return {
    directory,
    lines,
    store,
    visit,
    names: () => readdirSync(join(directory, 'Partitions')).sort(),
  };
}

test('the same user finds their logins again, and nobody else does', async (t) => {
  const { directory, store, visit, names, lines } = prepare(t);
  const first = store();
  assert.deepEqual(await first.scope(), { kind: 'closed' });
  void first.adopt(ANN);
  const ofAnn = await visit(first);
  assert.match(ofAnn, /^zavro-browser-[\da-f]{12}-[\da-f]{8}-[\da-f]{12}$/);
  assert.deepEqual(Object.keys(JSON.parse(readText(directory, RECORD))), [
    'version',
    'user',
    'slot',
  ]);

  const afterRestart = store();
  await afterRestart.adopt(ANN);
  assert.equal(await visit(afterRestart), ofAnn);
  await afterRestart.adopt(BEN);
  assert.deepEqual(names(), ['other']);

  await afterRestart.adopt(ANN);
  assert.notEqual(await visit(afterRestart), ofAnn);
  await afterRestart.forget();
  assert.deepEqual([names(), await afterRestart.scope()], [['other'], { kind: 'closed' }]);
  assert.deepEqual(await afterRestart.adopt({ kind: 'unknown-user' }), { kind: 'ephemeral' });
  assert.deepEqual(readdirSync(directory), ['Partitions']);
  assert.deepEqual(lines, []);
});

test('what an unreadable record says of its owner counts for nobody', async (t) => {
  const { store, names, lines } = prepare(t, {
    [RECORD]: '{"version":1,"user":"ann"}',
    'Partitions/zavro-browser-1/Cookies': '',
  });
  await store().adopt(ANN);
  assert.deepEqual(names(), ['other']);
  assert.match(lines.join(), /unreadable; treating every partition as foreign$/);
});

test('nothing is deleted behind a link', async (t) => {
  const elsewhere = folderWith(t, { 'zavro-browser-1/kept': '' });
  const { directory, store, names, lines } = prepare(t);
  const partitions = join(directory, 'Partitions');
  symlinkSync(elsewhere, join(partitions, 'zavro-browser-link'));
  writeFileSync(join(partitions, 'zavro-browser-file'), '');
  await store().forget();
  assert.deepEqual([names(), lines], [['other'], []]);

  renameSync(partitions, join(directory, 'moved'));
  symlinkSync(elsewhere, partitions);
  await store().forget();
  assert.deepEqual(readdirSync(elsewhere), ['zavro-browser-1']);
  assert.match(lines.join(), /not a plain directory/);
});

test('nobody gets a partition that could not be remembered as theirs', async (t) => {
  const { directory, store } = prepare(t);
  const blocked = new BrowserPartitionStore(join(directory, 'Partitions/other/kept'), () => {});
  await assert.rejects(blocked.adopt(ANN));
  assert.deepEqual(await blocked.scope(), { kind: 'closed' });
  // A failure holds up no later change.
  await blocked.forget();
  assert.equal((await store().adopt(ANN)).kind, 'persistent');
});
