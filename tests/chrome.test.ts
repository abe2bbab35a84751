import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Chrome, launchChrome } from '../peers/chrome/main.ts';
import { createHarnessControl } from '../peers/harness/control.ts';
import { startWebSites } from '../peers/web-sites/main.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('lets the agent use the user’s own Chrome after the set-up', async (t) => {
  const sites = await startWebSites();
  t.after(sites.stop);
  const app = await startSignedInApp(t, { ORVANE_PRESENTED_SYSTEM: 'darwin' });
  const { user, home, directory } = app;
  const harness = createHarnessControl(app.launch());
  const callPageApi = async (expression: string) =>
    Object(await user.evaluate(`ravkDesktop.${expression}`));
  const untilToolCount = (count: number) =>
    until(`${count} tools`, async () => (await harness.toolNames('CHROME_MCP')).length === count);

  /** Calls a tool, and returns the text of its result. */
  async function call(name: string, values: Record<string, unknown> = {}): Promise<string> {
    const caller = {
      sessionId: 's1',
      title: 'Buy tea',
      automation: false,
      turn: 1,
      workspace: home,
    };
    const meta = { 'zenu.orvane.desk/browser': caller };
    const result = await harness.callTool({ server: 'CHROME_MCP', name, values, meta });
    return Object(result).content[0].text;
  }

  await callPageApi(`siteRules.put('bank.test', 'block')`);
  await untilToolCount(0);
  await callPageApi(`browserChoice.put({ browser: 'chrome' })`);
  await untilToolCount(14);
  assert.match(await call('tabs_context'), /^Error \(chrome-unavailable\): \[host-missing\]/);
  assert.equal((await callPageApi('chromeBridge.install()')).ok, true);

  const chrome = await launchChrome({
    extension: join(directory, 'chrome-extension'),
    nativeHosts: join(home, 'Library/Application Support/Google/Chrome/NativeMessagingHosts'),
    browserArguments: sites.browserArguments,
  });
  try {
    await until('Chrome to connect', async () => {
      return (await callPageApi('chromeBridge.status()')).state === 'connected';
    });
    await work(t, chrome);
  } finally {
    // Chrome runs a program that the app has installed. None may be left when the app has quit.
    await chrome.stop();
  }

  async function work(t: TestContext, chrome: Chrome): Promise<void> {
    await chrome.opens('http://shop.test/form');
    const userPage = chrome.at('shop.test/form');
    await userPage.sees('Say hello');

    await t.test('reads pages while the user works in another tab', async () => {
      assert.match(
        await call('navigate', { url: 'http://tea.test/orders' }),
        /^Navigated\.\nTab \d+: Orders — http:\/\/tea\.test\/orders\n/,
      );
      assert.match(await call('read_table', { limit: 2 }), /Coffee/);
      assert.match(await call('navigate', { url: 'http://tea.test/windows' }), /New windows/);
      assert.match(await call('navigate', { url: 'back' }), /Orders/);
      assert.match(await call('find', { query: 'coffee' }), /\[ref=e\d+\]/);
      await userPage.clicks('Greet');
      await userPage.sees('Hello,');
    });

    await t.test('clicks only after the user has allowed it in the app', async () => {
      await call('navigate', { url: 'http://tea.test/form' });
      const [, ref] = /\[ref=(e\d+)\]/.exec(await call('find', { query: 'greet' })) ?? [];
      const click = () => call('computer', { action: 'left_click', ref });
      const first = click();
      await user.clicks('允许一次');
      assert.match(await first, /^Clicked element/);
      const second = click();
      await user.clicks('不允许');
      assert.match(await second, /^Error \(user-denied\): .* in Orvane AI/);
    });

    await t.test('asks again in the app before it always allows a site', async () => {
      const [, ref] = /\[ref=(e\d+)\]/.exec(await call('find', { query: 'greet' })) ?? [];
      const clicked = call('computer', { action: 'left_click', ref });
      await callPageApi('chromeBridge.openExtensionSettings()');
      await chrome.at('permissions.html').evaluate(`(async () => {
        const [{ id }] = await chrome.tabs.query({ url: 'http://tea.test/*' });
        await chrome.tabs.update(id, { active: true });
      })()`);
      const notice = '你在 Chrome 中的回答在这里确认后才会生效';
      await until('the question in the app', async () => {
        await chrome.at('tea.test/form').clicks('始终允许此网站');
        await sleep(1000);
        return (await user.text()).includes(notice);
      });
      await user.clicks('始终允许此网站');
      assert.match(await clicked, /^Clicked element/);
    });

    await t.test('opens an address from the user’s question in Chrome', async () => {
      await user.clicks('问点什么，或交代一件事');
      await user.types('http://shop.test/orders');
      await user.presses('Enter');
      await user.sees('→ Orders — http://shop.test/orders');
    });

    await t.test('follows no redirect to a site that the user has blocked', async () => {
      const url = 'http://tea.test/moved?to=http://bank.test/account';
      assert.match(await call('navigate', { url }), /^Error \(site-blocked\)/);
      const tabs = await call('tabs_context');
      assert.match(tabs, /about:blank/);
      assert.doesNotMatch(tabs, /bank\.test/);
    });
  }
});
