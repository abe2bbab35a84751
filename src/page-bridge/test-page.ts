import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, type TestContext } from 'node:test';
import { createSimulatedUser } from '../../peers/simulated-user/simulated-user.ts';
import { build } from '../../scripts/build.ts';
import { eventually } from '../../tests/support/until.ts';
import { createTestBrowser, openSite } from '../platform/chromium/test-browser.ts';
import type { Page } from '../platform/index.ts';

/**
 * Starts a browser for a test file. Its pages have the app's bridge, and the test answers their
 * requests.
 */
export async function createBridgeTestPages() {
  await build();
  const browser = createTestBrowser();
  const script = readFileSync(join(browser.ownPagesDirectory, 'page-bridge.js'), 'utf8');
  before(() => browser.host.start());
  after(() => browser.end());
  const user = createSimulatedUser(browser.profileDirectory);
  return {
    user,
    requests: browser.host.pageRequests,
    /** Opens a page in the light theme, until the test ends. */
    async open(t: TestContext, html: string, argv: readonly string[] = []): Promise<Page> {
      const site = await openSite((_path, response) => {
        // As strict as the policy of the agent's page can be: no style elements except its own.
        response.setHeader('content-security-policy', "style-src-elem 'nonce-own'");
        const body = html.replaceAll('<style>', '<style nonce="own">');
        response.end(`<!doctype html><html data-theme="light"><body>${body}</body></html>`);
        return true;
      });
      const window = browser.open({ bridge: { script, arguments: argv, initialData: () => [] } });
      t.after(async () => {
        site.close();
        window.close();
        await eventually(() => window.destroyed);
      });
      await window.page.load(site.origin);
      window.show();
      // Keys that are pressed before that are lost.
      await eventually(async () => (await user.evaluate('document.hasFocus()')) === true);
      return window.page;
    },
  };
}
