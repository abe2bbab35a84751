import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { createSingleInstance } from './single-instance.ts';

test('a damaged lock keeps nobody out, and holds again', (t) => {
  const folder = folderWith(t, {
    'instance.lock': 'not a database, but long enough to be taken for one',
  });
  const instance = createSingleInstance({ commandLine: [], onSecondInstance() {}, log() {} });
  assert.equal(instance.request(folder), true);
  const path = join(folder, 'instance.lock');
  assert.equal(statSync(path).size, 0);
  using other = new DatabaseSync(path, { timeout: 0 });
  assert.throws(() => other.exec('BEGIN IMMEDIATE'), /locked/);
});
