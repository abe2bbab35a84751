import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serveForTest } from '../peers/common/listen.ts';
import { createHarnessControl } from '../peers/harness/control.ts';
import { startWebSites } from '../peers/web-sites/main.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('lets the agent work with web pages next to the user', async (t) => {
  const sites = await startWebSites();
  t.after(sites.stop);
  const { user, launch } = await startSignedInApp(t, {
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(sites.browserArguments),
  });
  const harness = createHarnessControl(launch());

  /** Returns the result of an action, or its error code. */
  async function act(action: string, args: object = {}, sessionId = 'a') {
    const { chunks } = await harness.call({
      server: 'BROWSER_USE',
      method: 'POST',
      path: '/v1/agent-browser',
      body: { sessionId, workspaceKey: 'cwd:/work', action, args },
    });
    const { result, error } = JSON.parse(chunks.map(({ text }) => text).join(''));
    return result ?? error.code;
  }
  const open = (url: string, session?: string) => act('navigate', { url }, session);
  async function refOf(role: string, name: string): Promise<string> {
    const { snapshot } = await act('snapshot');
    const ref = new RegExp(`${role} "${name}".*?\\[ref=(?<ref>e\\d+)\\]`).exec(snapshot)?.groups
      ?.ref;
    assert.ok(ref, snapshot);
    return ref;
  }
  const FORM = { url: 'http://shop.test/form', title: 'Say hello' };

  // Must run before the user asks something. The app then shows another page, and would close the
  // message of this one by itself.
  await t.test('waits for the pages that a click opens in a frame', async () => {
    await open('http://shop.test/frame');
    await act('click', { ref: await refOf('link', 'Save') });
    assert.match((await act('snapshot')).snapshot, /Welcome/);
  });

  await t.test('shows the user the page that the agent has opened', async () => {
    await user.clicks('问点什么，或交代一件事');
    await user.types('http://shop.test/orders 上有什么？');
    await user.presses('Enter');
    await user.sees('→ Orders');
    await user.at('/orders').sees('Orders of May');
    // Printing would open a dialog over the whole window, which the user has not requested.
    const print =
      '(() => { let asked = 0; onbeforeprint = () => asked++; print(); return asked; })()';
    assert.equal(await user.at('/orders').evaluate(print), 0);
  });

  await t.test('reads a page, and clicks and types in its elements', async () => {
    await open(FORM.url);
    const field = await refOf('textbox', 'Your name');
    const { value } = await act('type', { ref: field, text: 'Ann' });
    assert.equal(value, 'Ann');
    assert.deepEqual(await act('click', { ref: await refOf('button', 'Greet') }), FORM);
    assert.deepEqual(await act('wait_for', { text: 'Hello, Ann' }), FORM);
    await open('http://shop.test/orders');
    assert.equal(await act('click', { ref: field }), 'stale-ref');
    const { columns, rows, nextOffset } = await act('read_table', { offset: 60 });
    assert.deepEqual([columns.length, rows.length, nextOffset], [3, 50, 110]);
  });

  await t.test('blocks addresses on this computer, also after a redirect', async () => {
    let requests = 0;
    const { origin: own } = await serveForTest(t, () => {
      requests += 1;
    });
    const redirect = `http://shop.test/moved?to=${encodeURIComponent(own)}`;
    for (const address of [own, own.replace('127.0.0.1', 'localhost.'), redirect]) {
      assert.equal(await open(address), 'blocked-url', address);
    }
    assert.equal(requests, 0);
  });

  await t.test('tells the agent what a page has attempted and the app has blocked', async () => {
    await open('http://shop.test/windows');
    const notes = {
      'In a new tab': /open http:\/\/shop.test\/form in a new window/,
      'As a file': /download http:\/\/shop.test\/report.pdf/,
      'By mail': /open mailto:ann@shop.test/,
      Ask: /asked "Really\?" in a dialog, which was answered with "Cancel"/,
      Attach: /asked for a file, and none was chosen/,
      Export: /download a file that it has made itself.*has no address/,
      Preview: /new window with its own content.*has no address/,
      Invoice: /empty new window.*check that before you repeat it/,
      Print: /nothing was printed/,
    };
    for (const [name, note] of Object.entries(notes)) {
      const { note: told, url } = await act('click', { ref: await refOf('(link|button)', name) });
      assert.match(told, note);
      assert.equal(url, 'http://shop.test/windows');
    }
    const { note } = await open('http://shop.test/report.csv');
    assert.match(note, /download http:\/\/shop.test\/report.csv/);
  });

  await t.test('leaves a page that never finishes loading', async () => {
    const start = performance.now();
    const away = encodeURIComponent('http://localhost/');
    assert.equal(await open(`http://shop.test/unfinished?to=${away}`), 'blocked-url');
    assert.deepEqual(await open(FORM.url), FORM);
    // Without this, each of the two navigations would take 45 seconds.
    assert.ok(performance.now() - start < 40_000);
  });

  await t.test('hands the page over to the user, and continues when the user is done', async () => {
    assert.deepEqual(await open(FORM.url), FORM);
    const handedBack = act('handoff', { reason: 'login', details: 'Your name, please' });
    await user.sees('Your name, please');
    const waiting = act('wait_for', { text: 'Hello, Mei' });
    const page = user.at('/form');
    await page.clicks('Your name');
    await page.types('Mei');
    await page.clicks('Greet');
    await page.sees('Hello, Mei');
    await user.clicks('交还');
    assert.deepEqual([await handedBack, await waiting], [FORM, FORM]);
    await user.types('Done');
    assert.equal(await user.evaluate(`document.querySelector('#composer textarea').value`), 'Done');
  });

  await t.test('applies a changed website rule immediately', async () => {
    const rule = (tier: string) =>
      user.evaluate(`ravkDesktop.siteRules.put('*.shop.test', '${tier}').then(({ ok }) => ok)`);
    const www = { ...FORM, url: 'http://www.shop.test/form' };
    assert.equal(await rule('read'), true);
    assert.deepEqual(await open(www.url), www);
    assert.equal(await act('click', { ref: 'e1' }), 'site-read-only');
    assert.equal(await rule('block'), true);
    assert.equal(await act('screenshot'), 'site-blocked');
    assert.equal(await open(`http://shop.test/moved?to=${www.url}`), 'site-blocked');
    assert.deepEqual(await open(FORM.url), FORM);
  });

  await t.test('refuses input while the window is minimized', async () => {
    await user.arrangesWindow({ windowState: 'minimized' });
    await eventually(async () => (await act('scroll', { deltaY: 1 })) === 'window-hidden');
    await user.arrangesWindow({ windowState: 'normal' });
    await eventually(async () => (await act('scroll', { deltaY: 1 })) !== 'window-hidden');
  });

  await t.test('gives three sessions a page, which ends when the main page reloads', async () => {
    const others = await Promise.all(['b', 'c', 'd'].map((session) => open(FORM.url, session)));
    assert.equal(others.filter((answer) => answer === 'tab-limit').length, 2);
    await user.evaluate('void location.reload()');
    await eventually(async () => (await act('wait_for', { time: 0 })) === 'tab-crashed');
    assert.deepEqual(await open(FORM.url), FORM);
  });
});
