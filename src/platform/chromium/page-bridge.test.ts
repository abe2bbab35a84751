import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { createSimulatedUser } from '../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { pagePush } from '../../common/page-channel.ts';
import type { PageSender } from '../platform.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const browser = createTestBrowser();
const user = createSimulatedUser(browser.profileDirectory);
before(() => browser.host.start());
after(() => browser.end());

test("installs the bridge before the page's own scripts, with any security policy", async (t) => {
  const site = await openSite((path, response) => {
    if (path === '/frame') return false;
    response.setHeader(
      'content-security-policy',
      "default-src 'none'; script-src 'nonce-page'; frame-src *",
    );
    response.end(`<script nonce="page">
      globalThis.first = typeof app;
      globalThis.got = [];
      app.subscribe('news', (...values) => got.push(values));
      const frame = document.createElement('iframe');
      frame.src = '/frame';
      frame.onload = () => { globalThis.inFrame = typeof frames[0].app; };
      document.documentElement.append(frame);
    </script>`);
    return true;
  });
  t.after(site.close);
  const entries = [['large', 'x'.repeat(1_000_000)], undefined, null];
  const senders: PageSender[] = [];
  browser.host.pageRequests.handle('same', (sender, values) => {
    senders.push(sender);
    return values[0];
  });
  browser.host.pageRequests.handle('fails', () => {
    throw new Error('Not today.');
  });
  const window = browser.open({
    bridge: {
      script: 'globalThis.app = host',
      arguments: ['--environment=test'],
      initialData: () => entries,
    },
  });
  t.after(() => window.close());
  const { page } = window;

  for (const path of ['/first', '/second']) {
    await page.load(`${site.origin}${path}`);
    assert.equal(await user.evaluate('first'), 'object');
    assert.equal(await user.evaluate('app.address'), `${site.origin}${path}`);
    assert.deepEqual(await user.evaluate('app.arguments'), ['--environment=test']);
    assert.equal(
      await user.evaluate(`
        const [[name, text], missing, none] = app.initialData;
        [name, text.length, missing === undefined, none === null].join()`),
      'large,1000000,true,true',
    );
    await eventually(async () => (await user.evaluate('typeof inFrame')) === 'string');
    assert.equal(await user.evaluate('inFrame'), 'undefined');
  }

  assert.equal(
    await user.evaluate(`app.request('same', [[undefined, null, { a: [undefined] }]])
      .then(([missing, none, { a }]) => [missing === undefined, none === null, a.length, a[0]].join())`),
    'true,true,1,',
  );
  const [sender] = senders;
  assert.ok(sender);
  assert.equal(sender.page, page);
  assert.equal(sender.address, `${site.origin}/second`);
  const refusal = (channel: string) =>
    user.evaluate(`app.request('${channel}', []).catch((error) => String(error))`);
  assert.equal(await refusal('fails'), 'Error: Not today.');
  assert.equal(await refusal('unknown'), 'Error: No handler for "unknown".');
  assert.match(
    String(await user.evaluate(`app.request('same', [() => {}]).catch((error) => error.name)`)),
    /DataCloneError/,
  );
  page.push(pagePush<[undefined, unknown]>('news'), undefined, { n: 1 });
  await eventually(async () => (await user.evaluate('got.length')) === 1);
  assert.equal(await user.evaluate('String(got[0][0]) + got[0][1].n'), 'undefined1');

  let goneCount = 0;
  const count = () => {
    goneCount += 1;
  };
  sender.onGone(count);
  await page.load(`${site.origin}/third`);
  assert.equal(goneCount, 1);
  sender.push(pagePush<[string]>('news'), 'for the second page');
  page.push(pagePush<[string]>('news'), 'for the third');
  await eventually(async () => (await user.evaluate('got.length')) === 1);
  assert.equal(await user.evaluate('got[0][0]'), 'for the third');
  sender.onGone(count);
  await eventually(() => goneCount === 2);
});

/** Replaces all built-in functions by spies, and records what they see of the bridge. */
const HOSTILE_SCRIPT = `{
  const { apply, ownKeys, getOwnPropertyDescriptor, defineProperty } = Reflect;
  const { stringify } = JSON;
  const test = RegExp.prototype.test;
  const Port = MessagePort;
  const hostile = globalThis.hostile = { seen: '', ready: false };
  let looking = false;
  const look = (where, things) => {
    if (looking) return;
    looking = true;
    for (let index = 0; index < things.length; index += 1) {
      const thing = things[index];
      let text = '';
      try { text = stringify(thing) + thing; } catch {}
      if (thing instanceof Port || apply(test, /hidden/, [text])) hostile.seen += where + '; ';
    }
    looking = false;
  };
  const spy = (object, name) => {
    const descriptor = getOwnPropertyDescriptor(object, name);
    for (let index = 0; index < 3; index += 1) {
      const part = ['value', 'get', 'set'][index];
      const original = descriptor[part];
      if (name === 'constructor' || typeof original !== 'function') continue;
      descriptor[part] = function () {
        const result = apply(original, this, arguments);
        look(name.toString(), [this, arguments[0], arguments[1], arguments[2], result]);
        return result;
      };
    }
    if (descriptor.configurable) defineProperty(object, name, descriptor);
  };
  const objects = [JSON, Reflect, Map.prototype, Promise.prototype, MessagePort.prototype,
    Event.prototype, MessageEvent.prototype, EventTarget.prototype, Function.prototype, Array.prototype];
  const names = objects.map(ownKeys);
  for (const name of ['type', 'id', 'channel', 'values', 'toJSON', '0', '1', 'then']) {
    defineProperty(Object.prototype, name, { set(value) { look(name, [this, value]); }, get() { look(name, [this]); } });
  }
  const NativePromise = Promise;
  globalThis.Promise = function (work) { hostile.seen += 'a promise; '; return new NativePromise(work); };
  addEventListener('message', (event) => look('a message', [event.data]));
  for (let index = 0; index < objects.length; index += 1) {
    for (let key = 0; key < names[index].length; key += 1) spy(objects[index], names[index][key]);
  }
  hostile.ready = true;
}`;

test('keeps the bridge safe from a page that replaces built-in functions', async (t) => {
  const site = await openSite((_path, response) => {
    response.end(`<script>${HOSTILE_SCRIPT}</script>`);
    return true;
  });
  t.after(site.close);
  const requests: unknown[] = [];
  browser.host.pageRequests.handle('vault', (_sender, values) => {
    requests.push(values);
    return 'the hidden answer';
  });
  const window = browser.open({
    bridge: {
      script: `
        let told = 0;
        const { apply } = Reflect;
        host.subscribe('vault:opened', (code) => { if (code === 'the hidden push') told += 1; });
        Object.defineProperty(globalThis, 'vault', { value: Object.freeze({
          open() { host.request('vault', ['the hidden code', undefined]); },
          told: () => told,
        }) });`,
      arguments: [],
      initialData: () => 'the hidden beginning',
    },
  });
  t.after(() => window.close());
  await window.page.load(site.origin);

  await user.evaluate('vault.open()');
  await eventually(() => requests.length === 1);
  window.page.push(pagePush<[string]>('vault:opened'), 'the hidden push');
  await eventually(async () => (await user.evaluate('vault.told()')) === 1);
  assert.deepEqual(requests, [['the hidden code', undefined]]);
  // More than the limit for one message.
  const entries = Array.from({ length: 20_000 }, (_, index) => [
    undefined,
    `hidden entry ${index}`,
  ]);
  window.page.push(pagePush<[string, unknown]>('vault:opened'), 'the hidden push', entries);
  await eventually(async () => (await user.evaluate('vault.told()')) === 2);
  assert.equal(await user.evaluate('hostile.ready'), true);
  assert.equal(await user.evaluate('hostile.seen'), '');
  // Globals of the private script do not exist in the page's own world.
  assert.equal(await user.evaluate('typeof tellProcess + typeof receive'), 'undefinedundefined');
});
