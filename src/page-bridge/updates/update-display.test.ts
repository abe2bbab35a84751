import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { eventually } from '../../../tests/support/until.ts';
import { showAboutOnPage } from '../../shell/channels.ts';
import {
  openUpdateDialog,
  type UpdateStatus,
  updateStatusChanged,
} from '../../updates/channels.ts';
import { createBridgeTestPages } from '../test-page.ts';

const { person, requests, open } = await createBridgeTestPages();
const common = { currentVersion: '1.3.0', manual: false };
const idle: UpdateStatus = { ...common, phase: 'idle' };
const ready: UpdateStatus = { ...common, phase: 'downloaded', availableVersion: '1.4.0' };
const failed: UpdateStatus = { ...common, phase: 'error', code: 'install-timeout' };

/** Opens a page with the app's bridge. Records its update requests, which wait for `answer`. */
async function openPage(t: TestContext, html: string, first = idle) {
  const asked: string[] = [];
  const waiting: PromiseWithResolvers<unknown>[] = [];
  requests.handle('updates:status', () => first);
  requests.handle('locale:read', () => ({ languages: ['en-US'], preference: null }));
  for (const name of ['check', 'install', 'dismiss', 'open-download-page']) {
    requests.handle(`updates:${name}`, (_sender, values) => {
      asked.push([name, ...values].join(' '));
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
      eventually(() => asked.join() === requests.join()),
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

const seesNo = (text: string) => eventually(async () => !(await person.text()).includes(text));
const cardPhase = () =>
  person.evaluate(`document.getElementById('ravk-desktop-update-root')?.dataset.updatePhase`);

test('shows a card for a downloaded version, which installs it, closes, or leaves the display to the page', async (t) => {
  const page = await openPage(t, 'At work', ready);
  await person.sees('New version 1.4.0');

  await person.evaluate(
    'globalThis.release = [ravkUpdates.claimDisplay(), ravkUpdates.claimDisplay()], 0',
  );
  await seesNo('1.4.0');
  await person.evaluate('release[0](), release[0]()');
  page.status(failed);
  await eventually(async () => (await cardPhase()) === 'error');
  assert.equal(await person.text(), 'At work');
  await person.evaluate('release[1]()');
  await person.sees('Update not finished');

  page.status(ready);
  await person.clicks('Restart to update');
  await person.sees('Installing update');
  page.status(ready);
  (await page.answer()).reject(new Error('Not now.'));
  await person.clicks('Close');
  await seesNo('1.4.0');
  await page.hasAsked('install', 'dismiss 1.4.0');

  await person.evaluate(`__RAVK_LOCALE__.onChange('zh-Hans-CN')`);
  page.status({ ...ready, availableVersion: '1.5.0' });
  await person.sees('新版本 1.5.0');
});

test('does not restart the app on a click or key that was meant for something else', async (t) => {
  const page = await openPage(
    t,
    '<button id="send" style="position: fixed; inset: 0">Send</button>',
  );
  await person.evaluate(`void new MutationObserver(() => {
    globalThis.reached ??= document.elementFromPoint(innerWidth - 40, innerHeight - 40).id;
  }).observe(document.getElementById('ravk-desktop-update-root'), { attributeFilter: ['hidden'] })`);
  page.status(ready);
  await person.sees('New version 1.4.0');
  assert.equal(await person.evaluate('reached'), 'send');

  page.status({ ...common, phase: 'downloading', percent: 99, availableVersion: '1.4.0' });
  page.openDialog();
  await person.sees('downloading 99%');
  page.status(ready);
  await person.sees('ready to install');
  await person.presses('Enter');
  await person.presses('Escape');
  await seesNo('ready to install');
  await person.clicks('Restart to update');
  await page.hasAsked('install');
});

test('keeps the focus in the dialog, and prefers a newer state to an older result', async (t) => {
  const page = await openPage(
    t,
    `<input id="field" onkeydown="keys += event.key"><script>var keys = ''; field.focus()</script>`,
  );
  page.status({ ...common, phase: 'checking' });
  page.openDialog();
  await person.sees('Checking for updates…');
  await person.presses('Tab');
  page.status(failed);
  await person.sees('this version is still running');

  await person.presses('Tab');
  await person.presses('Tab');
  await person.presses('Enter');
  await person.sees('Checking for updates…');
  page.status({ ...common, phase: 'downloading', percent: 12, availableVersion: '1.4.0' });
  (await page.answer()).resolve(failed);
  await person.sees('Found v1.4.0, downloading 12%');
  await person.presses('Escape');
  await person.types('back');
  assert.equal(await person.evaluate('document.querySelector("input").value + keys'), 'back');

  page.status(ready);
  page.openDialog();
  await person.sees('v1.4.0 is ready to install');
  await person.presses('Enter');
  await person.sees('Restarting…');
  await person.presses('Escape');
  page.status(failed);
  await person.clicks('Go to download page');
  await page.hasAsked('check', 'install', 'open-download-page');
});

test('shows a running check at once when the user asks again', async (t) => {
  const page = await openPage(t, 'At work', failed);
  await person.clicks('Retry');
  await person.sees('Checking for updates…');
  await person.presses('Escape');
  await seesNo('Checking');
  await person.clicks('Retry');
  await person.sees('Checking for updates…');
  (await page.answer()).resolve({ ...common, phase: 'up-to-date' });
  await person.sees('v1.3.0 is the latest version');
  await page.hasAsked('check');
});

test('offers a way on when a check fails to start, also above a dialog of the page', async (t) => {
  const page = await openPage(t, '<dialog id="own">Export</dialog>', failed);
  await person.evaluate(
    'own.showModal(), ravkUpdates.onOpenDialog(() => { throw new Error(); }), 0',
  );
  page.openDialog();
  await person.clicks('Try again');
  (await page.answer()).reject(new Error('Refused.'));
  await person.sees('Couldn’t check for updates. Try again later.');
  await person.presses('Escape');
  await person.sees('Export');
});

test('continues to show a check after the page has been replaced', async (t) => {
  const page = await openPage(t, 'At work', { ...common, manual: true, phase: 'checking' });
  await person.sees('Checking for updates…');
  page.status({ ...common, phase: 'up-to-date' });
  await person.clicks('Got it');
  await seesNo('latest version');
});

test("gives the card and the dialog the page's theme", async (t) => {
  await openPage(t, 'At work', ready);
  const follows = (change: string, theme: string) =>
    eventually(async () => {
      await person.evaluate(`${change}, 0`);
      return (
        (await person.evaluate(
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
  assert.equal(await person.text(), 'Own card');
  assert.equal(
    await person.evaluate(`document.getElementById('ravk-desktop-update-dialog-root')`),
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
    Boolean(
      await person.evaluate(`document.activeElement.id === 'ravk-desktop-update-dialog-root'`),
    ),
  );
  await person.presses('Tab');
  await person.presses('Enter');
  (await page.answer()).reject(new Error('Not now.'));
  page.status(failed);
  await arrives('error');
  await person.presses('Tab');
  await person.presses('Enter');
  await page.hasAsked('install', 'open-download-page');
  await person.presses('Escape');
  page.openAbout();
  await eventually(async () =>
    Boolean(await person.evaluate(`document.activeElement.id === 'ravk-desktop-about-root'`)),
  );
  await person.presses('Tab');
  await person.presses('Enter');
  assert.equal(await person.evaluate('seen'), 'ready');
});
