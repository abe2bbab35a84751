import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { createSingleInstance } from './single-instance.ts';

test('starts and holds the lock although the lock file is damaged', (t) => {
  const text = folderWith(t, {
    'instance.lock': 'not a database, but long enough to be taken for one',
  });
  const folders = folderWith(t);
  for (const name of ['instance.lock', 'instance.json']) mkdirSync(join(folders, name));

  for (const folder of [text, folders]) {
    const instance = createSingleInstance({ commandLine: [], onSecondInstance() {}, log() {} });
    assert.equal(instance.request(folder), true);
    const path = join(folder, 'instance.lock');
    assert.equal(statSync(path).size, 0);
    using other = new DatabaseSync(path, { timeout: 0 });
    assert.throws(() => other.exec('BEGIN IMMEDIATE'), /locked/);
  }
  assert.equal(readdirSync(folders).filter((name) => name.includes('.damaged-')).length, 2);
});
