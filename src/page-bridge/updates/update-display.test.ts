import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { eventually } from '../../../tests/support/until.ts';
import { showAboutOnPage } from '../../shell/page-api.ts';
import {
  openUpdateDialog,
  type UpdateStatus,
  updateStatusChanged,
} from '../../updates/page-api.ts';
import { createBridgeTestPages } from '../test-page.ts';

const { user, requests, open } = await createBridgeTestPages();
const common = { currentVersion: '1.3.0', manual: false };
const idle: UpdateStatus = { ...common, phase: 'idle' };
const ready: UpdateStatus = { ...common, phase: 'downloaded', availableVersion: '1.4.0' };
const failed: UpdateStatus = { ...common, phase: 'error', code: 'install-timeout' };

/** Opens a page with the app's bridge. Records its update requests, which wait for `answer`. */
async function openPage(t: TestContext, html: string, first = idle) {
  const received: string[] = [];
  const waiting: PromiseWithResolvers<unknown>[] = [];
  requests.handle('updates:status', () => first);
  requests.handle('locale:read', () => ({ languages: ['en-US'], preference: null }));
  for (const name of ['check', 'install', 'dismiss', 'open-download-page']) {
    requests.handle(`updates:${name}`, (_sender, values) => {
      received.push([name, ...values].join(' '));
      const answer = Promise.withResolvers<unknown>();
      waiting.push(answer);
      return answer.promise;
    });
  }
  const page = await open(t, html);
  return {
    async answer() {
      await eventually(() => waiting.length > 0);
      return waiting.shift() ?? assert.fail();
    },
    hasAsked: (...requests: readonly string[]) =>
      eventually(() => received.join() === requests.join()),
    status: (status: UpdateStatus) => page.push(updateStatusChanged, status),
    openDialog: () => page.push(openUpdateDialog),
    openAbout: () =>
      page.push(showAboutOnPage, {
        desktopVersion: '1.3.0',
        harnessVersion: '0.2.0',
        locale: 'en',
      }),
  };
}

const seesNo = (text: string) => eventually(async () => !(await user.text()).includes(text));
const cardPhase = () =>
  user.evaluate(`document.getElementById('ravk-desktop-update-root')?.dataset.updatePhase`);

test('shows a card for a downloaded version, which installs it, closes, or leaves the display to the page', async (t) => {
  const page = await openPage(t, 'At work', ready);
  await user.sees('New version 1.4.0');

  await user.evaluate(
    'globalThis.release = [ravkUpdates.claimDisplay(), ravkUpdates.claimDisplay()], 0',
  );
  await seesNo('1.4.0');
  await user.evaluate('release[0](), release[0]()');
  page.status(failed);
  await eventually(async () => (await cardPhase()) === 'error');
  assert.equal(await user.text(), 'At work');
  await user.evaluate('release[1]()');
  await user.sees('Update not finished');

  page.status(ready);
  await user.clicks('Restart to update');
  await user.sees('Installing update');
  page.status(ready);
  (await page.answer()).reject(new Error('Not now.'));
  await user.clicks('Close');
  await seesNo('1.4.0');
  await page.hasAsked('install', 'dismiss 1.4.0');

  await user.evaluate(`__RAVK_LOCALE__.onChange('zh-Hans-CN')`);
  page.status({ ...ready, availableVersion: '1.5.0' });
  await user.sees('新版本 1.5.0');
});

test('does not restart the app on a click or key that was meant for something else', async (t) => {
  const page = await openPage(
    t,
    '<button id="send" style="position: fixed; inset: 0">Send</button>',
  );
  await user.evaluate(`void new MutationObserver(() => {
    globalThis.reached ??= document.elementFromPoint(innerWidth - 40, innerHeight - 40).id;
  }).observe(document.getElementById('ravk-desktop-update-root'), { attributeFilter: ['hidden'] })`);
  page.status(ready);
  await user.sees('New version 1.4.0');
  assert.equal(await user.evaluate('reached'), 'send');

  page.status({ ...common, phase: 'downloading', percent: 99, availableVersion: '1.4.0' });
  page.openDialog();
  await user.sees('downloading 99%');
  page.status(ready);
  await user.sees('ready to install');
  await user.presses('Enter');
  await user.presses('Escape');
  await seesNo('ready to install');
  await user.clicks('Restart to update');
  await page.hasAsked('install');
});

test('keeps the focus in the dialog, and prefers a newer state to an older result', async (t) => {
  const page = await openPage(
    t,
    `<input id="field" onkeydown="keys += event.key"><script>var keys = ''; field.focus()</script>`,
  );
  page.status({ ...common, phase: 'checking' });
  page.openDialog();
  await user.sees('Checking for updates…');
  await user.presses('Tab');
  page.status(failed);
  await user.sees('this version is still running');

  await user.presses('Tab');
  await user.presses('Tab');
  await user.presses('Enter');
  await user.sees('Checking for updates…');
  page.status({ ...common, phase: 'downloading', percent: 12, availableVersion: '1.4.0' });
  (await page.answer()).resolve(failed);
  await user.sees('Found v1.4.0, downloading 12%');
  await user.presses('Escape');
  await user.types('back');
  assert.equal(await user.evaluate('document.querySelector("input").value + keys'), 'back');

  page.status(ready);
  page.openDialog();
  await user.sees('v1.4.0 is ready to install');
  await user.presses('Enter');
  await user.sees('Restarting…');
  await user.presses('Escape');
  page.status(failed);
  await user.clicks('Go to download page');
  await page.hasAsked('check', 'install', 'open-download-page');
});

test('shows a running check at once when the user asks again', async (t) => {
  const page = await openPage(t, 'At work', failed);
  await user.clicks('Retry');
  await user.sees('Checking for updates…');
  await user.presses('Escape');
  await seesNo('Checking');
  await user.clicks('Retry');
  await user.sees('Checking for updates…');
  (await page.answer()).resolve({ ...common, phase: 'up-to-date' });
  await user.sees('v1.3.0 is the latest version');
  await page.hasAsked('check');
});

test('offers a way on when a check fails to start, also above a dialog of the page', async (t) => {
  const page = await openPage(t, '<dialog id="own">Export</dialog>', failed);
  await user.evaluate('own.showModal(), ravkUpdates.onOpenDialog(() => { throw new Error(); }), 0');
  page.openDialog();
  await user.clicks('Try again');
  (await page.answer()).reject(new Error('Refused.'));
  await user.sees('Couldn’t check for updates. Try again later.');
  await user.presses('Escape');
  await user.sees('Export');
});

test('continues to show a check after the page has been replaced', async (t) => {
  const page = await openPage(t, 'At work', { ...common, manual: true, phase: 'checking' });
  await user.sees('Checking for updates…');
  page.status({ ...common, phase: 'up-to-date' });
  await user.clicks('Got it');
  await seesNo('latest version');
});

test("gives the card and the dialog the page's theme", async (t) => {
  await openPage(t, 'At work', ready);
  const follows = (change: string, theme: string) =>
    eventually(async () => {
      await user.evaluate(`${change}, 0`);
      return (
        (await user.evaluate(
          `[...document.querySelectorAll('[id^=ravk-desktop-update]')].map((host) => host.dataset.theme).join()`,
        )) === `${theme},${theme}`
      );
    });
  await follows('document.documentElement.dataset.theme = "dark"', 'dark');
  await follows('document.documentElement.dataset.kvThemeSource = "light"', 'light');
  await follows(
    `document.body.replaceWith(document.createElement('body')), document.body.dataset.kvDarkTheme = ''`,
    'dark',
  );
});

test('adds neither card nor dialog to a page with its own card', async (t) => {
  await openPage(t, '<p id="ravk-desktop-update-root">Own card</p>', ready);
  assert.equal(await user.text(), 'Own card');
  assert.equal(
    await user.evaluate(`document.getElementById('ravk-desktop-update-dialog-root')`),
    null,
  );
});

/**
 * Replaces everything that the page's scripts can replace, and records what they see of the closed
 * trees.
 */
const HOSTILE_SCRIPT = `<script>{
  const { apply, ownKeys, getOwnPropertyDescriptor, defineProperty } = Reflect;
  const { getRootNode } = Node.prototype;
  const Closed = ShadowRoot, AnyNode = Node;
  const isOurs = (thing) => thing instanceof AnyNode && apply(getRootNode, thing, []) instanceof Closed;
  globalThis.seen = '';
  let looking = false;
  const look = (where, things) => {
    if (looking) return;
    looking = true;
    for (let index = 0; index < things.length; index += 1) if (isOurs(things[index])) seen += where + '; ';
    looking = false;
  };
  const prototypes = [Array, Promise, Function, Map, EventTarget, Event, UIEvent, MouseEvent, KeyboardEvent,
    Node, Element, HTMLElement, HTMLDialogElement, HTMLButtonElement, HTMLImageElement, HTMLProgressElement,
    Document, DocumentFragment, ShadowRoot, MutationObserver, DOMTokenList].map((kind) => kind.prototype);
  const keys = prototypes.map(ownKeys);
  for (let at = 0; at < prototypes.length; at += 1) for (let key = 0; key < keys[at].length; key += 1) {
    const name = keys[at][key];
    const descriptor = getOwnPropertyDescriptor(prototypes[at], name);
    if (name === 'constructor' || !descriptor.configurable) continue;
    for (let part = 0; part < 3; part += 1) {
      const kind = part === 0 ? 'value' : part === 1 ? 'get' : 'set';
      const original = descriptor[kind];
      if (typeof original !== 'function') continue;
      descriptor[kind] = function (...values) {
        const result = apply(original, this, values);
        look(name.toString(), [this, values[0], values[1], result]);
        return result;
      };
    }
    defineProperty(prototypes[at], name, descriptor);
  }
  seen += 'ready';
}</script>`;

test('gives hostile scripts no access to the elements above the page', async (t) => {
  const page = await openPage(t, HOSTILE_SCRIPT, ready);
  // A key press can arrive before the app's push.
  const arrives = (phase: string) => eventually(async () => (await cardPhase()) === phase);
  await arrives('downloaded');
  page.openDialog();
  await eventually(async () =>
    Boolean(await user.evaluate(`document.activeElement.id === 'ravk-desktop-update-dialog-root'`)),
  );
  await user.presses('Tab');
  await user.presses('Enter');
  (await page.answer()).reject(new Error('Not now.'));
  page.status(failed);
  await arrives('error');
  await user.presses('Tab');
  await user.presses('Enter');
  await page.hasAsked('install', 'open-download-page');
  await user.presses('Escape');
  page.openAbout();
  await eventually(async () =>
    Boolean(await user.evaluate(`document.activeElement.id === 'ravk-desktop-about-root'`)),
  );
  await user.presses('Tab');
  await user.presses('Enter');
  assert.equal(await user.evaluate('seen'), 'ready');
});
