import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs, { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../tests/support/folder.ts';
import { commandShim, ensureProfilePnpmShim } from './command-shims.ts';
import {
  readHarnessPreference,
  resolveHarnessLocale,
  resolveHarnessThemePreference,
  watchHarnessPreferences,
} from './preferences.ts';
import { removeStaleWriterLocks } from './writer-locks.ts';

test('runs the shipped programs for "node" and "pnpm", with all arguments unchanged', async (t) => {
  const home = folderWith(t, {
    "it's $HOME/pnpm.mjs": 'console.log(JSON.stringify(process.argv.slice(2)))',
    '.desktop-bin/generations/1/old': '',
  });
  const folder = await ensureProfilePnpmShim({
    ravkHome: home,
    nodeExecutablePath: process.execPath,
    pnpmEntryPath: join(home, "it's $HOME/pnpm.mjs"),
  });
  const run = (command: string, ...args: string[]) =>
    execFileSync(join(folder, command), args, { encoding: 'utf8' }).trim();
  assert.equal(run('pnpm', 'add', 'a b', '$PATH', ''), '["add","a b","$PATH",""]');
  assert.equal(run('node', '--version'), process.version);
  assert.ok(!existsSync(join(folder, 'generations')));

  const shim = commandShim('pnpm', ['C:\\100%\\node.exe', 'C:\\pnpm.mjs'], 'win32');
  assert.deepEqual(shim, {
    file: 'pnpm.cmd',
    script: '@chcp 65001 >nul\r\n@echo off\r\n"C:\\100%%\\node.exe" "C:\\pnpm.mjs" %*\r\n',
  });
});

test('deletes only the locks of processes that no longer run', async (t) => {
  const home = folderWith(t, {
    'dead.lock': '11\n',
    'alive.lock': '12',
    'own.lock': `${process.pid}`,
    'words.lock': 'pid 11',
    'profiles/dead.lock': '11',
    'profiles/web/deep.lock': '11',
    'folder.lock/x': '',
  });
  const removed = await removeStaleWriterLocks(home, (id) => id === 12);
  assert.deepEqual(removed, [join(home, 'dead.lock'), join(home, 'profiles/dead.lock')]);
  assert.ok(!removed.some(existsSync));
  assert.ok(existsSync(join(home, 'profiles/web/deep.lock')));

  // Process 1 always runs, and most users have no right to signal it.
  writeFileSync(join(home, 'alive.lock'), '1');
  assert.deepEqual(await removeStaleWriterLocks(home), []);
});

const needsUlimit = { skip: process.platform === 'win32' };

test('keeps the commands on a full disk, and leaves no lock behind', needsUlimit, (t) => {
  const home = folderWith(t, { '.desktop-bin/node': 'as before' });
  const script = `
    import { ensureProfilePnpmShim } from '${import.meta.resolve('./command-shims.ts')}';
    import { withFileLock } from '${import.meta.resolve('./writer-locks.ts')}';
    const [ravkHome] = process.argv.slice(1);
    const outcomes = await Promise.allSettled([
      ensureProfilePnpmShim({ ravkHome, nodeExecutablePath: '/node', pnpmEntryPath: '/pnpm' }),
      withFileLock(ravkHome + '/settings', async () => {}),
    ]);
    console.log(outcomes.map(({ status }) => status).join());`;
  // No file can grow with this limit.
  const shell = `trap '' XFSZ; ulimit -f 0; exec "$0" --input-type=module -e "$@"`;
  const args = ['-c', shell, process.execPath, script, home];
  assert.equal(execFileSync('sh', args, { encoding: 'utf8' }), 'rejected,rejected\n');
  assert.equal(readFileSync(join(home, '.desktop-bin/node'), 'utf8'), 'as before');
  assert.deepEqual(readdirSync(home), ['.desktop-bin']);
});

test('reads the language and the theme that the user chose last in the harness', (t) => {
  const row = (preference: string) => `- { id: locale, config: { preference: ${preference} } }\n`;
  const cases: readonly (readonly [files: Readonly<Record<string, string>>, language: string])[] = [
    [{}, 'zh'],
    [{ 'cordis.patch.yml': row('zh') + row('en') }, 'en'],
    [{ 'cordis.patch.yml': row('en'), 'profiles/web/cordis.patch.yml': row('zh') }, 'en'],
    [{ 'cordis.patch.yml': row('en-US') }, 'zh'],
    [{ 'cordis.patch.yml': `${row('en')}- { id: locale, insert: x, config: {} }` }, 'en'],
    [{ 'cordis.patch.yml': `- id: x\n  config: !!js f()\n${row('en')}` }, 'en'],
    [
      { 'cordis.patch.yml': '- { id: locale, con', 'settings.yaml': 'locale: { preference: en }' },
      'en',
    ],
    [
      {
        'cordis.patch.yml': '- { id: locale, config: {} }',
        'settings.yaml': 'locale: { preference: en }',
      },
      'zh',
    ],
    [{ 'settings.yaml.imported': 'locale: { preference: en }' }, 'en'],
    [
      {
        'settings.yaml.imported': 'locale: { preference: en }',
        'profiles/web/cordis.patch.yml': '',
      },
      'zh',
    ],
  ];
  for (const [files, language] of cases) {
    const preference = readHarnessPreference(folderWith(t, files), 'locale');
    assert.equal(resolveHarnessLocale(preference), language, JSON.stringify(files));
  }
  assert.equal(resolveHarnessThemePreference('dark'), 'dark');
  assert.equal(resolveHarnessThemePreference('Dark'), 'system');
});

test('continues although the system cannot watch more folders', (t) => {
  const full = t.mock.method(fs, 'watch', () => {
    throw new Error('ENOSPC: System limit for number of file watchers reached');
  });
  syncBuiltinESMExports();
  try {
    watchHarnessPreferences(folderWith(t), assert.fail)();
    assert.ok(full.mock.callCount() > 0);
  } finally {
    full.mock.restore();
    syncBuiltinESMExports();
  }
});
