import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, type TestContext } from 'node:test';
import { createSimulatedUser } from '../../peers/simulated-user/simulated-user.ts';
import { build } from '../../scripts/build.ts';
import { eventually } from '../../tests/support/until.ts';
import { createTestBrowser, openSite } from '../platform/chromium/test-browser.ts';
import type { Page } from '../platform/index.ts';

/** A browser for one file of tests, whose pages have the app's bridge. Their requests are the test's to answer. */
export async function createBridgeTestPages() {
  await build();
  const browser = createTestBrowser();
  const script = readFileSync(join(browser.ownPagesDirectory, 'page-bridge.js'), 'utf8');
  before(() => browser.host.start());
  after(() => browser.end());
  const person = createSimulatedUser(browser.profileDirectory);
  return {
    person,
    requests: browser.host.pageRequests,
    /** Begins light, and is gone when the test is over. */
    async open(t: TestContext, html: string, argv: readonly string[] = []): Promise<Page> {
      const site = await openSite((_path, response) => {
        // As strict as the agent's page may be: no style element but its own.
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
      // What is typed before that reaches nobody.
      await eventually(async () => (await person.evaluate('document.hasFocus()')) === true);
      return window.page;
    },
  };
}
