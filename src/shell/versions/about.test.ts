import assert from 'node:assert/strict';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import type { MessageOptions } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import type { Updates } from '../subsystems/updates.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import { showAbout } from './about.ts';

test('shows About as a message box if there is no page, with a button to check for updates', async (t) => {
  const directory = folderWith(t);
  const shown: MessageOptions[] = [];
  const answers = [1, 0];
  let checks = 0;
  const dialogs = {
    async showMessage(options: MessageOptions) {
      shown.push(options);
      return answers.shift();
    },
  };
  const services = {
    ...createTestCoreServices({ dialogs }, directory),
    window: { current: undefined },
  } as AppServices;
  const updates: Updates = {
    schedule() {},
    async checkForUpdatesFromMenu() {
      checks += 1;
    },
  };

  await showAbout(services, updates);
  assert.equal(checks, 0);
  assert.equal(
    shown[0]?.detail,
    'Orvane AI version: 1.4.0\nBundled Harness version: Unknown\n\nHarness is updated with Orvane AI.',
  );
  await showAbout(services, updates);
  assert.equal(checks, 1);
});
