import assert from 'node:assert/strict';
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith, readText } from '../../../../tests/support/folder.ts';
import { pinStoreDir, updateProfileNpmrc } from './npmrc.ts';
import { runProfileStartupMaintenance } from './profile-maintenance.ts';

const NPMRC = 'profiles/web/.npmrc';
const RECORD = 'profiles/web/node_modules/.modules.yaml';

test("changes the package installer's settings only if they are outdated", () => {
  const [method, concurrency] = ['package-import-method=clone-or-copy', 'child-concurrency=1'];
  const updates: readonly (readonly [before: string, after: string])[] = [
    ['', 'side-effects-cache=false\n'],
    [`${concurrency}\r\n${method}\r\n`, 'side-effects-cache=false\r\n'],
    [`a=1\r\n${method}\r\n\r\n${concurrency}`, 'a=1\r\n\r\n'],
    [`${method}\nchild-concurrency=12\n`, `${method}\nchild-concurrency=12\n`],
    [`${method}\n #${concurrency}\n`, `${method}\n #${concurrency}\n`],
  ];
  for (const [before, after] of updates) assert.equal(updateProfileNpmrc(before), after);

  const pins: readonly (readonly [before: string, after: string | undefined])[] = [
    ['', 'store-dir=/new\n'],
    ['a=1', 'a=1\nstore-dir=/new\n'],
    ['store-dir = /new \n', undefined],
    ['a=1\r\n\r\n store-dir=/old\r\nb=2\r\n', 'a=1\r\nb=2\r\nstore-dir=/new\r\n'],
  ];
  for (const [before, after] of pins) assert.equal(pinStoreDir(before, '/new'), after);
});

test('pins the store from which the packages were linked', async (t) => {
  const records: readonly (readonly [record: string, setting: string])[] = [
    ['{\n  "layoutVersion": 5,\n  "storeDir": "/my, store/v10",\n}', '/my, store'],
    ['hoistPattern:\n  - "*"\nstoreDir: C:\\store\\v3\r\n', 'C:\\store'],
    ['storeDir: /store/v1x,\n', '/store/v1x'],
    ['storeDir: /a,b\n', ''],
    ['storeDir: ""\n', ''],
  ];
  for (const [record, store] of records) {
    const home = folderWith(t, { [RECORD]: record });
    const lines = await maintain(home);
    const pinned = store === '' ? '' : `store-dir=${store}\n`;
    assert.equal(readText(home, NPMRC), `side-effects-cache=false\n${pinned}`);
    assert.equal(lines.length, store === '' ? 1 : 2);
    assert.deepEqual(await maintain(home), []);
  }
});

test('keeps settings in another encoding, and still creates the commands for installs', async (t) => {
  const settings =
    'package-import-method=clone-or-copy\nchild-concurrency=1\nstore-dir=/home/J\xfcrgen\n';
  const home = folderWith(t, { [NPMRC]: '' });
  writeFileSync(join(home, NPMRC), settings, 'latin1');
  let prepared = false;
  await maintain(home, async () => {
    prepared = true;
  });
  assert.deepEqual([readFileSync(join(home, NPMRC), 'latin1'), prepared], [settings, true]);
});

test('logs inconsistencies of a profile, but does not stop the launch', async (t) => {
  const bundle = JSON.stringify({ ravk: { bundle: { patch: null } } });
  const home = folderWith(t, {
    'profiles/web/package.json': JSON.stringify({
      dependencies: { present: '1', missing: '1', linked: '1' },
      ravk: { profile: { bundles: ['missing', 'built-in', 'present'] } },
    }),
    'profiles/web/cordis.patch.yml': `- insert: [ { name: absent }, { name: present }, 3 ]
- id: only-configured
  config: !!js f()
`,
    'profiles/web/node_modules/present/package.json': '{"dependencies":{"reached":"1"}}',
    'profiles/web/node_modules/reached/package.json': bundle,
    'profiles/web/node_modules/stray/package.json': bundle,
    'profiles/web/node_modules/@scope/package.json': bundle,
    'profiles/web/node_modules/library/package.json': '{}',
    [NPMRC]: 'store-dir=/elsewhere\n',
  });
  symlinkSync('stray', join(home, 'profiles/web/node_modules/link'));
  const failing = () => Promise.reject(new Error('disk full'));
  assert.deepEqual(await maintain(home, failing), [
    'profile package store preparation failed; the launch goes on: disk full',
    'profile inconsistency: bundle missing is declared but not installed',
    'profile inconsistency: stray is installed but declared nowhere in the profile manifest',
    'profile inconsistency: the patch layer inserts absent, which is not installed',
  ]);
});

async function maintain(ravkHome: string, preparePnpmShim = async () => {}) {
  const lines: string[] = [];
  const note = (line: string) => lines.push(line.replace('[desktop] ', ''));
  const { consistencyReport } = await runProfileStartupMaintenance({
    ravkHome,
    note,
    preparePnpmShim,
  });
  await consistencyReport;
  return lines;
}
