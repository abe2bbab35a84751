import assert from 'node:assert/strict';
import { test } from 'node:test';
import { folderWith } from '../../tests/support/folder.ts';
import type { MessageOptions } from '../platform/index.ts';
import { showAbout } from './about.ts';
import type { AppContext } from './context.ts';

test('without a page, About is a box of its own that can look for updates', async (t) => {
  const directory = folderWith(t);
  const shown: MessageOptions[] = [];
  const answers = [1, 0];
  let checks = 0;
  const app = {
    platform: {
      application: { version: '0.1.986', directory, path: () => directory },
      dialogs: {
        async showMessage(options: MessageOptions) {
          shown.push(options);
          return answers.shift();
        },
      },
    },
    environment: { identity: { productName: 'Orvane AI' } },
    window: { current: undefined },
    updates: {
      async checkForUpdatesFromMenu() {
        checks += 1;
      },
    },
  } as unknown as AppContext;

  await showAbout(app);
  assert.equal(checks, 0);
  assert.equal(
    shown[0]?.detail,
    'Orvane AI 版本：0.1.986\n内置 Harness 版本：未知\n\nHarness 随 Orvane AI 更新。',
  );
  await showAbout(app);
  assert.equal(checks, 1);
});
