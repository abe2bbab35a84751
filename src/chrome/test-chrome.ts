import assert from 'node:assert/strict';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { launchChrome } from '../../peers/chrome/main.ts';
import { startWebSites } from '../../peers/web-sites/main.ts';
import { build } from '../../scripts/build.ts';
import { folderWith } from '../../tests/support/folder.ts';
import { until } from '../../tests/support/until.ts';
import { sha256Of } from '../common/sha256.ts';
import type { ChromeConnection } from './connection.ts';
import { createChromeBridge } from './link/bridge.ts';
import { channelLocation } from './link/channel-location.ts';
import { chromeExtensionIds } from './link/extensions.ts';
import { startLocalChannel } from './link/local-channel.ts';
import { readExtensionVersion, syncChromeExtension } from './setup/extension-folder.ts';
import { createNativeHostInstaller } from './setup/native-host-installer.ts';

const BUILD = join(dirname(dirname(import.meta.dirname)), 'build');
const HOST_NAME = 'zenu.orvane.desk.test';

/** Starts Chrome with the shipped extension, and the app's side of the connection. */
export async function openTestChrome(t: TestContext, otherExtensions: readonly string[] = []) {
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
      extensionVersion: readExtensionVersion(extension),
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
  const chrome = await launchChrome({
    extension,
    otherExtensions,
    nativeHosts: hosts,
    browserArguments,
  });
  t.after(chrome.stop);
  return { app, startApp, chrome, extension, log };
}

/** Returns the id that Chrome gives an extension by its key, or by its folder if it has none. */
export function extensionIdOf(keyOrFolder: Buffer): string {
  const digits = sha256Of(keyOrFolder).slice(0, 32);
  return digits.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
}

/** Sends commands to a tab directly, without the agent's tools. */
export function openDebugger(link: ChromeConnection, tabId: number) {
  const send = (method: string, params: object = {}) =>
    link.request('debugger.send', { tabId, method, params });
  const see = async (expression: string) =>
    Object(await send('Runtime.evaluate', { expression })).result.value;
  const press = async (x: number, y: number) => {
    const mouse = { x, y, button: 'left', clickCount: 1 };
    await send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
  };
  return {
    send,
    see,
    press,
    async goTo(url: string) {
      await send('Page.navigate', { url });
      const arrived = `${url}complete`;
      await until(url, async () => (await see('location.href + document.readyState')) === arrived);
    },
    async click(selector: string) {
      const box = `document.querySelector('${selector}').getBoundingClientRect()`;
      const { x, y } = JSON.parse(await see(`JSON.stringify(${box})`));
      await press(x + 5, y + 5);
    },
  };
}
