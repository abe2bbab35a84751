import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import type { MessageOptions } from '../../platform/index.ts';
import type { AppContext } from '../context.ts';
import { createDiagnostics } from './diagnostics.ts';

test('who chooses the export twice is shown one archive, or told of it, and can ask for the next', async (t) => {
  const directory = folderWith(t);
  const archive = join(directory, 'support.zip');
  const revealed: string[] = [];
  const told: string[] = [];
  let fileManager = '';
  const app = {
    platform: {
      application: { version: '1.4.0', directory, path: () => directory },
      dialogs: {
        pickSavePath: async () => archive,
        showMessage: async ({ message }: MessageOptions) => told.push(message),
      },
      async revealPath(path: string) {
        revealed.push(path);
        return fileManager;
      },
    },
    environment: { name: 'development', identity: { productName: 'Orvane AI Dev' } },
    harness: { snapshot: () => ({ phase: 'ready', message: '' }), secrets: () => [] },
    account: { secrets: () => [] },
    window: { current: undefined },
    log() {},
  } as unknown as AppContext;
  const { exportDiagnosticsFromMenu } = createDiagnostics(app);

  await Promise.all([exportDiagnosticsFromMenu(), exportDiagnosticsFromMenu()]);
  assert.ok(existsSync(archive));
  assert.deepEqual(revealed, [archive]);
  fileManager = 'is not installed';
  await exportDiagnosticsFromMenu();
  assert.equal(revealed.length, 2);
  assert.deepEqual(told, [`诊断信息已保存到：${archive}`]);
});
