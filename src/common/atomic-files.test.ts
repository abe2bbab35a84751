import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import fs, {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { removeTemporaryFiles, renameWithRetry, writeJsonAtomic } from './atomic-files.ts';

test('replaces a state file atomically, readable only for its owner, and cleans up after a failure', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-atomic-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const target = join(folder, 'state.json');
  writeFileSync(target, 'older and longer than the new one', { mode: 0o644 });

  writeJsonAtomic(target, { a: [1, 2] });
  assert.equal(readFileSync(target, 'utf8'), '{"a":[1,2]}');
  if (process.platform !== 'win32') assert.equal(statSync(target).mode & 0o777, 0o600);

  mkdirSync(join(folder, 'taken', 'full'), { recursive: true });
  assert.throws(() => writeJsonAtomic(join(folder, 'taken'), 1));
  assert.deepEqual(readdirSync(folder).sort(), ['state.json', 'taken']);
});

test('removes only the temporary files that a killed app has left', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-atomic-'));
  t.after(() => rmSync(folder, { recursive: true }));
  for (const name of [`state.json.${randomUUID()}.tmp`, 'state.json', 'notes.tmp']) {
    writeFileSync(join(folder, name), '');
  }
  removeTemporaryFiles(folder);
  assert.deepEqual(readdirSync(folder).sort(), ['notes.tmp', 'state.json']);
  removeTemporaryFiles(join(folder, 'missing'));
});

test('retries a rename on Windows while a virus scanner locks the file', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-atomic-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const target = join(folder, 'state.json');
  const system = Object.getOwnPropertyDescriptor(process, 'platform');
  const failLocked = () => {
    throw Object.assign(new Error('locked'), { code: 'EPERM' });
  };
  const moves = [t.mock.method(fs, 'renameSync'), t.mock.method(fs.promises, 'rename')];
  for (const { mock } of moves)
    for (const time of [0, 1]) mock.mockImplementationOnce(failLocked, time);
  syncBuiltinESMExports();
  Object.defineProperty(process, 'platform', { value: 'win32' });
  try {
    writeJsonAtomic(target, 1);
    await renameWithRetry(target, join(folder, 'large'));
  } finally {
    if (system) Object.defineProperty(process, 'platform', system);
    t.mock.restoreAll();
    syncBuiltinESMExports();
  }
  assert.equal(readFileSync(join(folder, 'large'), 'utf8'), '1');
  assert.deepEqual(readdirSync(folder), ['large']);
});
