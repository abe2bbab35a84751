import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { atomic } from './atomic.ts';

test('a state file is replaced whole, for its owner alone, and a failure leaves nothing behind', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-atomic-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const target = join(folder, 'state.json');
  writeFileSync(target, 'older and longer than the new one', { mode: 0o644 });

  atomic(target, { a: [1, 2] });
  assert.equal(readFileSync(target, 'utf8'), '{"a":[1,2]}');
  if (process.platform !== 'win32') assert.equal(statSync(target).mode & 0o777, 0o600);

  mkdirSync(join(folder, 'taken', 'full'), { recursive: true });
  assert.throws(() => atomic(join(folder, 'taken'), 1));
  assert.deepEqual(readdirSync(folder).sort(), ['state.json', 'taken']);
});
