import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openInUserBrowser } from './user-browser.ts';

test("keeps a link that the user's browser could not open", async () => {
  const shown: string[] = [];
  const copied: string[] = [];
  let failure = '';
  const open = (address: string) =>
    openInUserBrowser('/Applications/Chrome.app', address, {
      tools: { openUserBrowser: async () => failure },
      async showMessage({ detail, buttons }) {
        shown.push(detail);
        return buttons.indexOf('Copy address');
      },
      clipboard: () => ({ writeText: async (text) => void copied.push(text) }),
      language: 'en-US',
    });
  await open('https://a.test/');
  failure = '"open" could not open it (1).';
  await open('');
  await open('https://b.test/');
  assert.deepEqual(shown, [`https://b.test/\n\n${failure}`]);
  assert.deepEqual(copied, ['https://b.test/']);
});
