import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import type { MessageOptions } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import { createDiagnostics } from './diagnostics.ts';

test('writes one archive when the export is chosen twice, and can export again later', async (t) => {
  const directory = folderWith(t);
  const archive = join(directory, 'support.zip');
  const revealed: string[] = [];
  const messages: string[] = [];
  let fileManager = '';
  const platform = {
    dialogs: {
      pickSavePath: async () => archive,
      showMessage: async ({ message }: MessageOptions) => messages.push(message),
    },
    async revealPath(path: string) {
      revealed.push(path);
      return fileManager;
    },
  };
  const services = {
    ...createTestCoreServices(platform, directory),
    harness: { snapshot: () => ({ phase: 'ready', message: '' }), secrets: () => [] },
    account: { secrets: () => [] },
    window: { current: undefined },
  } as unknown as AppServices;
  const { exportDiagnosticsFromMenu } = createDiagnostics(services);

  await Promise.all([exportDiagnosticsFromMenu(), exportDiagnosticsFromMenu()]);
  assert.ok(existsSync(archive));
  assert.deepEqual(revealed, [archive]);
  fileManager = 'is not installed';
  await exportDiagnosticsFromMenu();
  assert.equal(revealed.length, 2);
  assert.deepEqual(messages, [`Diagnostics saved to: ${archive}`]);
});
