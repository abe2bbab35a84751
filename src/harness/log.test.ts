import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessLog } from './log.ts';

test('keeps the latest lines while the log cannot be written, and continues later', async (t) => {
  const warnings = t.mock.method(console, 'warn', () => {});
  const home = mkdtempSync(join(tmpdir(), 'orvane-log-'));
  t.after(() => rmSync(home, { recursive: true }));
  const folder = join(home, 'logs');
  writeFileSync(folder, 'in the way');
  const log = createHarnessLog(join(folder, 'harness.log'), false);
  for (let number = 0; number <= 200; number += 1) log.write(`[desktop] ${number}`);
  await assert.rejects(log.flush());
  assert.equal(warnings.mock.callCount(), 1);
  assert.equal(log.tail().length, 200);
  assert.equal(log.tail()[0], '[desktop] 1');

  rmSync(folder);
  log.write('[auth] password=hunter2');
  log.write('[desktop] last');
  await log.flush();
  const written = readFileSync(join(folder, 'harness.log'), 'utf8');
  assert.match(written, /^\[\S+Z\] \[auth\] password=\[REDACTED\]\n\[\S+Z\] \[desktop\] last\n$/);
});

test('erases the lines so far, and continues with the next one', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-log-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'harness.log');
  const log = createHarnessLog(path, false);
  await log.erase();
  log.write('opened shop.test');
  await log.flush();
  log.write('closed shop.test');
  await log.erase();
  assert.deepEqual([log.tail(), readFileSync(path, 'utf8')], [[], '']);
  log.write('next');
  await log.flush();
  assert.match(readFileSync(path, 'utf8'), /^\[\S+Z\] next\n$/);
});

test('leaves no part of a secret where a long line is cut', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-log-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const log = createHarnessLog(join(folder, 'harness.log'), false);
  log.hide('launch-token');
  const start = `password=${'p'.repeat(5_000)} launch-token `;
  log.write(`${start.padEnd(65_536 - 6, 'x')}launch-token and more`);
  await log.flush();
  const [line = ''] = log.tail();
  assert.match(line, /^password=\[REDACTED\] \[REDACTED\] x+… \(65551 characters\)$/);
});
