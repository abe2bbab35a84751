import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { eraseHarnessData, resumeErasing } from './erase-harness-data.ts';

test('erases a home on another disk there, but nothing that it only links to', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'orvane-erase-'));
  t.after(() => rmSync(root, { recursive: true }));
  const at = (...path: string[]) => join(root, ...path);
  const link = (target: string, path: string) => symlinkSync(target, path, 'junction');
  const copies = ['disk/home.pre-0.2.2', 'disk/home.import-tmp', 'disk/home.pre-summer'];
  for (const folder of ['data', 'disk/home/sessions', 'disk/backup', 'documents', ...copies]) {
    mkdirSync(at(folder), { recursive: true });
    writeFileSync(at(folder, 'file'), 'text');
  }
  writeFileSync(at('data/harness.damaged-1'), 'text');
  link(at('documents'), at('disk/home/workspace'));
  link(at('disk/home'), at('data/harness'));
  link(at('disk/backup'), at('data/harness.pre-0.2.1'));
  link(at('disk/home.pre-0.2.2'), at('data/harness.pre-0.2.2'));
  link(at('disk/lost'), at('data/harness.import-tmp'));

  await eraseHarnessData(at('data/harness'));
  assert.deepEqual(readdirSync(at('data')), ['file']);
  assert.deepEqual(readdirSync(at('disk')), ['home.pre-summer'], 'what is not ours stays');
  assert.deepEqual(readdirSync(at('documents')), ['file']);
});

test('deletes what an interrupted erasing has left, and nothing else', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-erase-'));
  t.after(() => rmSync(folder, { recursive: true }));
  for (const name of ['harness', 'harness.erased-1', 'harness.pre-0.2.1']) {
    mkdirSync(join(folder, name, 'sessions'), { recursive: true });
  }
  await resumeErasing(join(folder, 'harness'));
  assert.deepEqual(readdirSync(folder), ['harness', 'harness.pre-0.2.1']);
});
