import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startChrome } from '../../peers/chrome/main.ts';
import { startWebSites } from '../../peers/web-sites/main.ts';
import { build } from '../../scripts/build.ts';
import { folderWith } from '../../tests/support/folder.ts';
import { until } from '../../tests/support/until.ts';
import { sha256Of } from '../common/sha256.ts';
import { createChromeBridge } from './link/bridge.ts';
import { channelLocation } from './link/channel-location.ts';
import { chromeExtensionIds } from './link/extensions.ts';
import { startLocalChannel } from './link/local-channel.ts';
import { CHROME_EXTENSION_VERSION } from './link/messages.ts';
import { syncChromeExtension } from './setup/extension-folder.ts';
import { createNativeHostInstaller } from './setup/native-host.ts';
import { parseChromeTabInfo, parseChromeTabList } from './tab-info.ts';

const BUILD = join(dirname(dirname(import.meta.dirname)), 'build');
const HOST_NAME = 'zenu.orvane.desk.test';

/** The app's end, as a person has set it up, and their Chrome. */
async function connected(t: TestContext) {
  await build();
  const folder = folderWith(t);
  const directory = join(folder, 'chrome-bridge');
  const extension = join(folder, 'chrome-extension');
  const hosts = join(folder, 'Library/Application Support/Google/Chrome/NativeMessagingHosts');
  const log: string[] = [];
  const note = (line: string, errorClass?: string) => void log.push(`${line} ${errorClass ?? ''}`);
  const uid = process.getuid?.();
  const location = channelLocation({ platform: 'linux', directory, userName: 'mei', uid });
  await syncChromeExtension({
    source: join(BUILD, 'chrome-extension'),
    target: extension,
    config: { hostName: HOST_NAME, environment: 'development' },
  });
  const installation = createNativeHostInstaller({
    system: 'darwin',
    hostName: HOST_NAME,
    homeDirectory: folder,
    bridgeDirectory: directory,
    runtimeExecutable: process.execPath,
    runAsScriptSwitch: 'ORVANE_RUN_AS_SCRIPT',
    hostScript: join(BUILD, 'chrome-native-host.mjs'),
    tokenFile: location.tokenFile,
    extensionIds: chromeExtensionIds,
    runTool: async () => '',
    log: note,
  });
  assert.deepEqual(await installation.install(), { ok: true });

  async function startApp() {
    const bridge = createChromeBridge({
      extensionIds: chromeExtensionIds,
      extensionDirectory: extension,
      hostName: HOST_NAME,
      deskVersion: '1.2.3',
      installation,
      readPolicies: async () => [],
      designation: { load: async () => undefined, save: async () => {} },
      log: note,
    });
    const channel = await startLocalChannel({
      location,
      uid,
      onHost: bridge.acceptHost,
      log: note,
    });
    return {
      bridge,
      connection: () => until(`Chrome to connect, after ${log.join('\n')}`, () => bridge.current()),
      async stop() {
        bridge.closeAll();
        await channel.close();
      },
    };
  }

  const sites = await startWebSites();
  t.after(sites.stop);
  const app = await startApp();
  t.after(app.stop);
  const { browserArguments } = sites;
  const chrome = await startChrome({ extension, nativeHosts: hosts, browserArguments });
  t.after(chrome.stop);
  return { app, startApp, chrome, log };
}

test('the extension’s key is that of the id which the app lets in', () => {
  const { key, version } = JSON.parse(
    readFileSync(join(BUILD, 'chrome-extension/manifest.json'), 'utf8'),
  );
  const digits = sha256Of(Buffer.from(key, 'base64')).slice(0, 32);
  const id = digits.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
  assert.equal(id, chromeExtensionIds.offline);
  assert.equal(version, CHROME_EXTENSION_VERSION);
});

test('the extension does in the person’s Chrome what the app asks for', async (t) => {
  const { app, startApp, chrome } = await connected(t);
  let link = await app.connection();
  const session = { sessionId: 's', title: 'Buy tea' };
  const list = async () => parseChromeTabList(await link.request('session.tabs', session));
  const open = async () => {
    const wanted = { ...session, color: 'green' };
    const tab = parseChromeTabInfo(await link.request('tabs.create', wanted));
    assert.ok(tab);
    return tab.tabId;
  };
  const driven = (tabId: number) => {
    const send = (method: string, params: object = {}) =>
      link.request('debugger.send', { tabId, method, params });
    const see = async (expression: string) =>
      Object(await send('Runtime.evaluate', { expression })).result.value;
    return {
      send,
      see,
      async goTo(url: string) {
        await send('Page.navigate', { url });
        await until(
          url,
          async () => (await see('location.href + document.readyState')) === `${url}complete`,
        );
      },
      async click(selector: string) {
        const { x, y } = JSON.parse(
          await see(
            `JSON.stringify(document.querySelector('${selector}').getBoundingClientRect())`,
          ),
        );
        const mouse = { x: x + 5, y: y + 5, button: 'left', clickCount: 1 };
        await send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
        await send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
      },
    };
  };
  await chrome.opens('http://shop.test/form');
  const person = chrome.at('shop.test/form');
  await person.sees('Say hello');

  const tabId = await open();
  const page = driven(tabId);
  await t.test(
    'it works behind the person’s back, and opens what it clicks there, too',
    async () => {
      await link.request('debugger.attach', { tabId });
      await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      await page.goTo('http://tea.test/windows');
      await page.click('a[target=_blank]');
      const tabs = await until('the second tab', async () => {
        const found = await list();
        return found.length === 2 && found;
      });
      await person.clicks('Greet');
      await person.sees('Hello,');
      // The agent has opened both, and may close them.
      for (const tab of tabs) await link.request('tabs.close', { tabId: tab.tabId });
      assert.deepEqual(await list(), []);
    },
  );

  await t.test('a tab that the person brings is theirs', async () => {
    await open();
    await link.request('settings.open');
    const settings = chrome.at('permissions.html');
    const events: string[] = [];
    link.onEvent(({ name }) => events.push(name));
    const brought = await settings.evaluate(`(async () => {
      const [{ id }] = await chrome.tabs.query({ url: 'http://shop.test/*' });
      const [{ id: groupId }] = await chrome.tabGroups.query({ title: 'Buy tea' });
      await chrome.tabs.group({ tabIds: [id], groupId });
      return id;
    })()`);
    await until('word of it', () => events.includes('tabs.grouped'));
    await assert.rejects(link.request('tabs.close', { tabId: brought }), { code: 'user-tab' });
    await link.request('tabs.refuse', { ...session, tabId: brought, code: 'tab-limit', limit: 4 });
    assert.equal((await list()).length, 1);
    assert.equal(events.includes('tabs.ungrouped'), false);
  });

  await t.test('what the person forbids on a site is refused, whatever the app says', async () => {
    const [tab] = await list();
    assert.ok(tab);
    const { send, goTo, click, see } = driven(tab.tabId);
    await link.request('debugger.attach', { tabId: tab.tabId });
    await goTo('http://bank.test/form');
    const settings = chrome.at('permissions.html');
    const rule = (site: string, tier: string) =>
      settings.evaluate(`
        document.querySelector('[name=site]').value = '${site}';
        document.querySelector('[name=tier]').value = '${tier}';
        document.querySelector('#add-site').requestSubmit();
      `);
    const changed = new Promise((resolve) => {
      link.onEvent(({ name }) => name === 'settings.changed' && resolve(undefined));
    });
    await rule('*.test', 'read');
    await changed;
    await assert.rejects(click('button'), { code: 'site-read-only' });
    assert.equal(await see('document.title'), 'Say hello');
    await rule('bank.test', 'block');
    await until('the block', async () => (await list())[0]?.blocked);
    await assert.rejects(see('document.title'), { code: 'site-blocked' });
    await send('Page.navigate', { url: 'http://tea.test/' });
    await assert.rejects(send('Page.navigate', { url: 'http://bank.test/' }), {
      code: 'site-blocked',
    });
  });

  await t.test('the app’s own rules are taken over once, and never loosen one', async () => {
    const ruleFor = (pattern: string, tier: string) => {
      const at = Date.now();
      return { pattern, tier, source: { kind: 'manual', at }, updatedAt: at };
    };
    const rules = [
      ruleFor('bank.test', 'operate'),
      ruleFor('*.test', 'block'),
      ruleFor('a.b', 'read'),
    ];
    const sent = { rules, keywords: ['Pay', '付款'] };
    const answer = Object(await link.request('settings.migrate', sent));
    assert.deepEqual(answer.counts, { added: 1, tightened: 1, keywordsAdded: 1 });
    assert.equal(answer.alreadyDone, false);
    assert.equal(Object(await link.request('settings.migrate', sent)).alreadyDone, true);
    const trusted = Object(
      await link.request('settings.trust', { host: 'bank.test', sessionId: 's' }),
    );
    assert.equal(trusted.rule.tier, 'block');
    assert.equal(trusted.migrated, true);
  });

  await t.test('either side finds the other again', async () => {
    const { profileId } = link.info;
    await app.stop();
    const again = await startApp();
    t.after(again.stop);
    link = await again.connection();
    assert.equal((await list()).length, 1);
    await chrome.restart();
    await until('the end', () => link.closed);
    link = await again.connection();
    assert.equal(link.info.profileId, profileId);
    await assert.rejects(link.request('tabs.dance'), { code: 'unknown-method' });
  });
});
