import assert from 'node:assert/strict';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../tests/support/folder.ts';
import { eventually } from '../../tests/support/until.ts';
import { createChromeBridgeService } from './bridge-service.ts';

test('leaves no socket and no secret behind, whenever the app quits during the start', async (t) => {
  for (const file of ['chrome-extension', 'chrome-bridge/channel', 'chrome-bridge/channel-token']) {
    const userData = folderWith(t, { 'shipped/manifest.json': '{}' });
    const service = createChromeBridgeService({
      system: 'linux',
      environment: 'test',
      userData,
      homeDirectory: userData,
      userName: 'mei',
      deskVersion: '1.2.3',
      shippedExtension: join(userData, 'shipped'),
      hostScript: '',
      runtimeExecutable: '',
      runAsScriptSwitch: '',
      runTool: async () => '',
      log() {},
    });
    const started = service.start();
    await eventually(() => existsSync(join(userData, file)));
    await service.stop();
    await started;
    const left = readdirSync(userData, { recursive: true }).map(String);
    assert.deepEqual(
      left.filter((path) => /channel-token|sock/.test(path)),
      [],
      file,
    );
  }
});
