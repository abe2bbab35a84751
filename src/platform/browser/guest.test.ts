import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import { build } from '../../../scripts/build.ts';
import type { DesktopWindow, DevTools, GuestOptions } from '../platform.ts';
import { createTestBrowser, eventually, openSite, type Site } from './test-browser.ts';

await build();
const browser = createTestBrowser({
  extraArguments: ['--remote-debugging-port=0', '--password-store=basic'],
});
before(() => browser.host.start());
after(() => browser.end());

const OPEN: GuestOptions = {
  partition: 'persist:guests',
  filter: { script: 'decideBy(() => undefined)', facts: undefined },
};

async function siteOf(t: TestContext, ...options: Parameters<typeof openSite>): Promise<Site> {
  const site = await openSite(...options);
  t.after(site.close);
  return site;
}

async function evaluate(devTools: DevTools, expression: string): Promise<unknown> {
  const options = { expression, awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = Object(await devTools.send('Runtime.evaluate', options));
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
  return result.value;
}

test('a guest loads, goes back and forth, and tells what it shows', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  const guest = await window.openGuest(OPEN);
  assert.deepEqual([guest.address, await guest.back()], ['', false]);

  await guest.load(`${site.origin}/first`);
  await guest.load(`${site.origin}/second#part`);
  assert.equal(guest.address, `${site.origin}/second#part`);
  await eventually(() => guest.title === '/second' && !guest.loading);
  assert.equal(await guest.back(), true);
  await eventually(() => guest.title === '/first');
  assert.equal(await guest.back(), false);
  assert.equal(await guest.forward(), true);
  await eventually(() => guest.address === `${site.origin}/second#part`);

  await assert.rejects(guest.load('file:///etc/hostname'), { code: 'ERR_INVALID_URL' });
  let closed = 0;
  guest.onClosed(() => void closed++);
  guest.close();
  await eventually(() => guest.destroyed);
  assert.equal(closed, 1);
  await assert.rejects(guest.load(site.origin), { code: 'ERR_ABORTED' });
});

test('what the filter refuses never leaves the guest, and the reason is known by then', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path === '/moved') response.writeHead(302, { location: '/private' }).end();
    return path === '/moved';
  });
  const guest = await window.openGuest({
    partition: 'filtered',
    filter: {
      script: `decideBy(({ address }, { closed }) =>
        closed.some((part) => address.includes(part)) ? 'closed' : undefined)`,
      facts: { closed: ['/private'] },
    },
  });
  const refused: string[] = [];
  guest.onRefused(({ address, resource, reason }) => {
    refused.push(`${resource} ${address.replace(/^\w+:\/\/[^/]+/, '')} ${reason}`);
  });
  for (const path of ['/private', '/moved']) {
    await assert.rejects(guest.load(site.origin + path), { code: 'ERR_BLOCKED_BY_CLIENT' });
    assert.deepEqual(refused.splice(0), ['main-frame /private closed']);
  }

  await guest.load(`${site.origin}/page`);
  guest.setFilterFacts({ closed: ['/private', '/later'] });
  const devTools = await guest.openDevTools();
  await evaluate(
    devTools,
    `(async () => {
      await fetch('/private').catch(() => {});
      await fetch('/later').catch(() => {});
      const socket = new WebSocket(location.origin.replace('http', 'ws') + '/private');
      await new Promise((resolve) => { socket.onclose = resolve; });
    })()`,
  );
  assert.deepEqual(refused, [
    'xmlhttprequest /private closed',
    'xmlhttprequest /later closed',
    'websocket /private closed',
  ]);
  assert.deepEqual(site.requests, ['/moved', '/page']);
});

test('a guest gets no worker that could pass its filter', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  const guest = await window.openGuest(OPEN);
  await guest.load(`${site.origin}/page`);
  const devTools = await guest.openDevTools();
  const register = `navigator.serviceWorker.register('/worker.js').then(() => 'runs', () => 'refused')`;
  assert.equal(await evaluate(devTools, register), 'refused');
  assert.equal(await evaluate(devTools, 'typeof SharedWorker'), 'undefined');
  assert.deepEqual(site.requests, ['/page']);
});

const FIELD = `<title>Form</title><input autofocus>
  <script>onload = () => document.querySelector('input').focus()</script>`;

/** The page of the window and a guest, each with a text field that has the focus. */
async function openFields(t: TestContext, window: DesktopWindow) {
  const site = await siteOf(t, (_path, response) => {
    response.end(FIELD);
    return true;
  });
  await window.page.load(site.origin);
  window.show();
  await eventually(() => window.focused);
  const guest = await window.openGuest(OPEN);
  await guest.load(site.origin);
  const devTools = await guest.openDevTools();
  const valueIn = (page: (expression: string) => Promise<unknown>) =>
    page('document.querySelector("input").value');
  return { guest, devTools, valueIn };
}

test('input reaches the guest, and the person keeps the keyboard', async (t) => {
  const window = browser.openFor(t);
  const { guest, devTools, valueIn } = await openFields(t, window);
  await evaluate(devTools, 'document.querySelector("input").focus()');
  await guest.insertText('agent');
  await guest.press({ key: '!', modifiers: ['shift'], text: '!' });
  assert.equal(await valueIn((expression) => evaluate(devTools, expression)), 'agent!');
  assert.equal(window.focused, true);
});

test('a parked guest can be pictured', async (t) => {
  const window = browser.openFor(t);
  const { guest } = await openFields(t, window);
  const picture = await guest.capture({ type: 'png' });
  assert.equal(Buffer.from(picture).toString('latin1', 1, 4), 'PNG');
});
