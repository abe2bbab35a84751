import assert from 'node:assert/strict';
import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { syncChromeExtension } from './extension-folder.ts';
import {
  createNativeHostInstaller,
  type NativeHostOptions,
  wrapperScript,
} from './native-host-installer.ts';

const IDS = { offline: 'a'.repeat(32), store: 'b'.repeat(32) };

function options(home: string, more: Partial<NativeHostOptions> = {}): NativeHostOptions {
  return {
    system: 'darwin',
    hostName: 'test.host',
    homeDirectory: home,
    bridgeDirectory: join(home, 'bridge'),
    runtimeExecutable: '/app/runtime',
    runAsScriptSwitch: 'AS_SCRIPT',
    hostScript: '/app/host.mjs',
    tokenFile: '/data/token',
    extensionIds: IDS,
    runTool: async () => '',
    log() {},
    ...more,
  };
}

test('registers the native messaging host, and again when any part of it differs', async (t) => {
  const home = folderWith(t);
  const installer = createNativeHostInstaller(options(home));
  assert.equal(await installer.check(), 'missing');
  assert.deepEqual(await installer.install(), { ok: true });
  assert.equal(await installer.check(), 'installed');

  const chrome = join(home, 'Library/Application Support/Google/Chrome/NativeMessagingHosts');
  const path = join(chrome, 'test.host.json');
  const manifest = JSON.parse(readFileSync(path, 'utf8'));
  const change = (more: object) => writeFileSync(path, JSON.stringify({ ...manifest, ...more }));
  change({ description: 'other', allowed_origins: manifest.allowed_origins.toReversed() });
  assert.equal(await installer.check(), 'installed');
  change({ allowed_origins: manifest.allowed_origins.slice(1) });
  assert.equal(await installer.check(), 'stale');
  const moved = createNativeHostInstaller(options(home, { hostScript: '/elsewhere/host.mjs' }));
  assert.equal(await moved.check(), 'stale');
  const elsewhere = createNativeHostInstaller(options(home, { system: 'linux' }));
  assert.equal(await elsewhere.check(), 'unsupported');
});

test('registers the host in the Windows registry', async (t) => {
  const home = folderWith(t);
  let registered: string | undefined;
  const installer = createNativeHostInstaller(
    options(home, {
      system: 'win32',
      bridgeDirectory: join(home, '李梅', 'bridge'),
      async runTool({ arguments: values }) {
        if (values[0] === 'add') registered = values[6];
        if (registered === undefined) throw Object.assign(new Error('no key'), { code: 1 });
        const garbled = registered.toUpperCase().replace('李梅', '\ufffd\ufffd÷');
        return `\r\nHKEY_CURRENT_USER\\X\r\n    (Default)    REG_SZ    ${garbled}\r\n`;
      },
    }),
  );
  assert.equal(await installer.check(), 'missing');
  await installer.install();
  assert.equal(await installer.check(), 'installed');
  registered = '/elsewhere/test.host.json';
  assert.equal(await installer.check(), 'stale');
});

test('quotes paths in the script that Chrome starts', () => {
  const paths = { ...options('/'), tokenFile: "/it's/100%" };
  assert.match(wrapperScript(paths), /^ORVANE_AI_CHROME_TOKEN_FILE='\/it'\\''s\/100%'$/m);
  const batch = wrapperScript({ ...paths, system: 'win32' });
  assert.match(batch, /^set "ORVANE_AI_CHROME_TOKEN_FILE=\/it's\/100%%"\r$/m);
});

test('updates the extension’s folder to the files that ship with the app', async (t) => {
  const source = folderWith(t, {
    'manifest.json': '{}',
    'icons/a.svg': 'a',
    'desk-config.json': 'x',
  });
  const target = join(folderWith(t), 'extension');
  const config = { hostName: 'test.host', environment: 'staging' };
  const sync = () => syncChromeExtension({ source, target, config });
  assert.deepEqual((await sync()).written, ['icons/a.svg', 'manifest.json', 'desk-config.json']);
  assert.deepEqual(await sync(), { written: [], removed: [] });

  const outside = join(source, 'manifest.json');
  writeFileSync(join(target, 'added.js'), '');
  symlinkSync(outside, join(target, 'linked.js'));
  assert.deepEqual((await sync()).removed, ['added.js']);
  assert.equal(
    JSON.parse(readFileSync(join(target, 'desk-config.json'), 'utf8')).hostName,
    'test.host',
  );

  const link = `${target}-link`;
  symlinkSync(target, link);
  await assert.rejects(
    syncChromeExtension({ source, target: link, config }),
    /not a plain directory/,
  );
  assert.ok(existsSync(outside));
});
