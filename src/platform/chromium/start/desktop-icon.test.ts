import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { removeShortcuts } from './desktop-icon.ts';
import { outerAppId } from './first-window.ts';

test("removes the browser's shortcuts to the app, and no others", (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-shortcuts-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const programs = join(folder, 'Chrome 应用');
  mkdirSync(programs);
  const write = (path: string, appId: string) =>
    writeFileSync(path, Buffer.from(`L--profile-directory=Default --app-id=${appId}`, 'utf16le'));
  write(join(folder, 'Orvane AI.lnk'), outerAppId());
  write(join(programs, 'Orvane AI (1).lnk'), outerAppId());
  write(join(programs, 'Mail.lnk'), 'a'.repeat(32));
  removeShortcuts(folder);
  assert.deepEqual(readdirSync(folder, { recursive: true }), [
    'Chrome 应用',
    'Chrome 应用/Mail.lnk',
  ]);
});
