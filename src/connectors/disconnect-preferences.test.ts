import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createDisconnectPreferencesStore } from './disconnect-preferences.ts';

test('remembers disconnected services, and treats all as connected if the file is damaged', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-lists-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const log: string[] = [];
  const store = createDisconnectPreferencesStore(folder, (line) => log.push(line));
  assert.equal(store.isDisconnected('a'), false);
  store.markDisconnected('b');
  store.markDisconnected('a');
  assert.equal(readFileSync(store.path, 'utf8'), '["a","b"]');
  store.clear('b');
  assert.deepEqual([store.isDisconnected('a'), store.isDisconnected('b')], [true, false]);
  assert.deepEqual(log, []);
  writeFileSync(store.path, '{}');
  assert.deepEqual([store.isDisconnected('a'), store.isDisconnected('a')], [false, false]);
  assert.equal(log.length, 1);
  store.markDisconnected('c');
  assert.equal(readFileSync(store.path, 'utf8'), '["c"]');
});
