import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPage } from '../../../peers/simulated-user/page-connection.ts';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createTestBrowser } from './test-browser.ts';

await build();

test('quits with the browser, and with the process that shows a window on macOS', async (t) => {
  const events: string[] = [];
  const browser = createTestBrowser({ realSystem: 'darwin', quit: () => events.push('quit') });
  const { host, profileDirectory } = browser;
  t.after(() => browser.end());
  await host.start();
  host.onLost(() => events.push('lost'));
  const outerPage = await openPage(profileDirectory, 'app');
  // Like the end of that process, this closes the window without a question.
  await outerPage.evaluate('globalThis.addEventListener = () => {}');
  const window = browser.open();
  await window.page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  await outerPage.send('Page.close', {}).catch(() => {});
  await eventually(() => window.destroyed);
  assert.deepEqual(events, ['quit']);

  const other = browser.open();
  await other.page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  const page = await openPage(profileDirectory, 'app');
  await page.send('Browser.close', {}).catch(() => {});
  await eventually(() => events.length > 1);
  assert.deepEqual(events, ['quit', 'quit']);
});
