import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { folderWith } from '../../tests/support/folder.ts';
import { until } from '../../tests/support/until.ts';
import { CHROME_CALLER_META_KEY } from './caller.ts';
import type { ChromeConfirmAnswer } from './confirmation.ts';
import { extensionIdOf, openTestChrome } from './test-chrome.ts';
import { createTestService } from './test-service.ts';
import { createChromeLook } from './tools/look-client.ts';
import { renderChromeTool } from './tools/tool-results.ts';
import type { ChromeToolName } from './tools/tool-set.ts';

test('the agent works in a real Chrome, in the background', async (t) => {
  const other = otherExtension(t);
  const { app, chrome, log } = await openTestChrome(t, [other.folder]);
  const looked = Promise.withResolvers<void>();
  const service = createTestService({
    bridge: app.bridge,
    display: { theme: () => 'light', locale: () => 'en', reveal() {} },
    look: createChromeLook({
      request() {
        looked.resolve();
        return new Promise(() => {});
      },
      harnessUrl: () => 'http://127.0.0.1:1/',
      authToken: () => undefined,
    }),
    log: (line, errorClass) => log.push(`${line} ${errorClass ?? ''}`),
  });
  const { confirmBroker, operations } = service;
  await service.start();
  t.after(service.stop);
  const link = await app.connection();
  const workspace = folderWith(t, { 'tea.txt': 'green', 'coffee.txt': 'black' });
  let turn = 1;
  const never = new AbortController().signal;
  const call = async (tool: ChromeToolName, values = {}) => {
    const caller = { sessionId: 's', title: 'Say hello', automation: false, turn, workspace };
    return renderChromeTool(tool, await service.executor.run(tool, values, caller, never));
  };
  const refOf = async (query: string) =>
    /\[ref=(e\d+)\]/.exec(await call('find', { query }))?.[1] ?? assert.fail(`no ${query}`);
  const answers = async (answer: ChromeConfirmAnswer) => {
    const asked = await until('the question', () => confirmBroker.state().pending[0]);
    assert.deepEqual(confirmBroker.answer(asked.id, answer, 'desk'), { ok: true });
    return asked;
  };

  await chrome.opens('http://shop.test/form');
  const user = chrome.at('shop.test/form');
  await user.sees('Say hello');
  await user.clicks('Your name');

  await t.test('does not wait forever for an image that never loads', async () => {
    const begun = performance.now();
    assert.match(await call('navigate', { url: 'http://tea.test/unfinished' }), /Unfinished/);
    assert.ok(performance.now() - begun < 30_000);
  });
  await call('navigate', { url: 'http://tea.test/form' });

  await t.test('withdraws a question when the MCP client gives up the call', async () => {
    service.setPluginActive(true);
    const client = new Client({ name: 'test', version: '1' });
    await client.connect(new StreamableHTTPClientTransport(new URL(service.info?.url ?? '')));
    t.after(() => client.close());
    const fill = {
      name: 'form_input',
      arguments: { ref: await refOf('your name'), value: 'Late' },
      _meta: { [CHROME_CALLER_META_KEY]: { sessionId: 's', turn } },
    };
    const givenUp = new AbortController();
    const call = client.callTool(fill, undefined, { signal: givenUp.signal });
    const asked = await until('the question', () => confirmBroker.state().pending[0]);
    givenUp.abort();
    await assert.rejects(call);
    await until('the end of the question', () => confirmBroker.state().pending.length === 0);
    assert.equal(confirmBroker.answer(asked.id, 'allow-once', 'desk').ok, false);
  });

  await t.test('fills in a form after the user has allowed it', async () => {
    const field = await refOf('your name');
    const set = call('form_input', { ref: field, value: 'Agent' });
    await answers('allow-once');
    assert.match(await set, /^Set e\d+ to "Agent"/);
    const click = call('computer', { action: 'left_click', ref: await refOf('greet') });
    const { answers: offered } = await answers('trust-site');
    assert.deepEqual(offered, ['allow-once', 'trust-site', 'deny']);
    assert.match(await click, /^Clicked element/);
    assert.match(await call('get_page_text'), /Hello, Agent/);
  });

  await t.test('takes screenshots in the background, and types in the right field', async () => {
    const typing = user.types('Mei');
    for (let count = 1; count <= 3; count += 1) {
      assert.match(
        await call('computer', { action: 'screenshot' }),
        /coordinates are these pixels/,
      );
    }
    await typing;
    await call('computer', { action: 'left_click', ref: await refOf('your name') });
    await call('computer', { action: 'type', text: '!' });
    await call('computer', { action: 'left_click', ref: await refOf('greet') });
    assert.match(await call('get_page_text'), /Hello, .*!/);
    assert.equal(await user.evaluate(`document.querySelector('input').value`), 'Mei');
  });

  await t.test(
    'types into the focused frame, and never at a caret in another document',
    async () => {
      await call('navigate', { url: 'http://tea.test/form' });
      const page = chrome.at('tea.test/form');
      await page.evaluate(`
      document.body.innerHTML = \`
        <style>body > * { position: fixed; left: 0; height: 90px; border: 0 }</style>
        <iframe id=letter style="top: 0"></iframe>
        <iframe id=foreign style="top: 100px" sandbox=allow-scripts></iframe>
        <input id=secret style="top: 200px" type=password>
        <button id=show style="top: 300px">Show</button>\`;
      letter.srcdoc = '<body contenteditable style="height: 90px">';
      foreign.srcdoc = \`
        <style>body > * { position: fixed; top: 0; height: 70px; width: 50px }</style>
        <input style="left: 0"><input style="left: 60px" type=password><button style="left: 120px">
        <script>oninput = ({ target }) => parent.postMessage(target.type + target.value, '*')</script>\`;
      onmessage = ({ data }) => { heard = data; };
    `);
      const isLoaded = () => page.evaluate('letter.contentDocument.body?.isContentEditable');
      await until('the frame', isLoaded);
      const click = (y: number, x = 20) =>
        call('computer', { action: 'left_click', coordinate: [x, y] });
      const type = () => call('computer', { action: 'type', text: 'tea' });

      await click(20);
      assert.match(await type(), /^Typed 3/);
      assert.equal(await page.evaluate('letter.contentDocument.body.textContent'), 'tea');
      const clickInForeign = async (x: number) => {
        const clicked = click(120, x);
        await answers('allow-once');
        await clicked;
      };
      await clickInForeign(20);
      assert.match(await type(), /^Typed 3/);
      const heard = () => page.evaluate('globalThis.heard');
      await until('the text', async () => (await heard()) === 'texttea');

      const clickFirst = { code: 'not-interactable', message: /Click the field first/ };
      await click(220);
      await assert.rejects(type(), { code: 'password-field' });
      await click(320);
      await assert.rejects(type(), clickFirst);
      assert.equal(await page.evaluate('secret.value'), '');

      await clickInForeign(80);
      await assert.rejects(type(), { code: 'password-field' });
      await clickInForeign(140);
      await assert.rejects(type(), clickFirst);
      assert.equal(await heard(), 'texttea');
    },
  );

  await t.test('opens popups as tabs of the agent', async () => {
    await call('navigate', { url: 'http://tea.test/windows' });
    await call('computer', { action: 'left_click', ref: await refOf('button') });
    assert.match(await call('tabs_context'), /Say hello — http:\/\/tea\.test\/form/);
  });

  await t.test('"stop" ends a call that waits for the vision model', async () => {
    const look = call('look');
    await looked.promise;
    operations.stop('s');
    await assert.rejects(look, { code: 'user-stopped' });
    turn += 1;
  });

  await t.test('hands a page over so that the user can sign in', async () => {
    await call('navigate', { url: 'http://tea.test/sign-in' });
    const handoff = call('request_handoff', { reason: 'login' });
    const paused = await until('the pause', () => operations.paused()[0]);
    // The user switches to the tab, because Chrome reports that the computer is in use.
    await link.request('tabs.focus', { tabId: paused.tabId });
    const theirs = chrome.at('tea.test/sign-in');
    await theirs.sees('Sign in, then click Continue');
    // Chrome may not know of the pause when the user clicks for the first time.
    await until('word of a click', async () => {
      await theirs.clicks('Name');
      return log.some((line) => line.includes('view=paused'));
    });
    assert.equal(operations.resume('s'), true);
    assert.match(await handoff, /^The user pressed Continue/);
    // The focus is where the user has clicked, not where the agent expects it.
    const type = () => call('computer', { action: 'type', text: 'Agent' });
    await assert.rejects(type(), { code: 'focus-moved' });
    await call('computer', { action: 'left_click', ref: await refOf('name') });
    assert.match(await type(), /^Typed 5/);
  });

  await t.test('uploads files through buttons that have no file field beside them', async () => {
    await call('navigate', { url: 'http://tea.test/form?upload' });
    const page = chrome.at('tea.test/form?upload');
    await page.evaluate(`{
      const show = ({ target }) => {
        document.title = [...target.files].map(({ name }) => name).join();
      };
      const choose = (field) => Object.assign(field, { type: 'file', onchange: show }).click();
      const hidden = document.createElement('input');
      hidden.hidden = true;
      document.documentElement.append(hidden);
      document.querySelector('form, main, body').insertAdjacentHTML('beforeend', \`
        <p><button id=hidden>Hidden field</button></p>
        <p><button id=created>Created field</button></p>
        <p><a href="#" id=link>Attach</a></p>\`);
      document.querySelector('#hidden').onclick = () => choose(hidden);
      for (const id of ['created', 'link']) {
        document.querySelector('#' + id).onclick = () => choose(document.createElement('input'));
      }
    }`);
    const upload = async (query: string, path: string) => {
      const uploaded = await call('file_upload', { ref: await refOf(query), paths: [path] });
      assert.match(uploaded, /^Selected/);
      assert.equal(await page.evaluate('document.title'), path);
    };
    await upload('hidden field', 'tea.txt');
    await upload('created field', 'coffee.txt');
    await upload('attach', 'tea.txt');
    const clicked = await call('computer', { action: 'left_click', ref: await refOf('attach') });
    assert.match(clicked, /The page asked for a file: use file_upload\./);
  });

  await t.test('opens a crashed page again', async () => {
    await call('navigate', { url: 'http://coffee.test/form' });
    const tabId = operations.snapshot().sessions[0]?.tabId;
    void link.request('debugger.send', { tabId, method: 'Page.crash' }).catch(() => {});
    const crashed = { code: 'tab-crashed', message: /Open it again with navigate/ };
    await assert.rejects(call('get_page_text'), crashed);
    await assert.rejects(call('read_page'), crashed);
    await call('navigate', { url: 'http://coffee.test/form' });
    assert.match(await call('read_page'), /Say hello/);
  });

  await t.test('leaves a page that reloads itself without end', async () => {
    await call('navigate', { url: 'http://coffee.test/form' });
    const tabId = operations.snapshot().sessions[0]?.tabId;
    const source = 'if (location.search === "?again") onload = () => location.reload()';
    const add = { method: 'Page.addScriptToEvaluateOnNewDocument', params: { source } };
    await link.request('debugger.send', { tabId, ...add });
    let loads = 0;
    link.onEvent(({ data }) => {
      if (Object(data).method === 'Page.frameNavigated') loads += 1;
    });
    // Not by the agent, whose call would wait until the page stands still.
    await chrome.at('coffee.test/form').evaluate(`location.search = '?again'`);
    await until('the page to reload', () => loads > 5);
    await call('navigate', { url: 'http://coffee.test/orders' });
    assert.match(await call('read_page'), /Orders of May/);
  });

  await t.test('withdraws a question when its tab was closed', async () => {
    await call('navigate', { url: 'http://coffee.test/form' });
    const click = call('computer', { action: 'left_click', ref: await refOf('greet') });
    const refused = assert.rejects(click, { code: 'not-in-group' });
    const asked = await until('the question', () => confirmBroker.state().pending[0]);
    await link.request('tabs.close', { tabId: asked.tabId });
    await refused;
    assert.deepEqual(confirmBroker.state().pending, []);
  });

  await t.test('leaves a page in which another extension shows something', async () => {
    await call('navigate', { url: 'http://coffee.test/form' });
    const page = chrome.at('coffee.test/form');
    await page.evaluate(`{
      const frame = document.createElement('iframe');
      frame.src = '${other.page}';
      document.body.append(frame);
    }`);
    const read = () => call('read_page');
    const refused = await until('the refusal', () => read().then(() => undefined, String));
    assert.match(refused, /another extension, such as a password manager/);
    const unreachable = call('navigate', { url: 'http://nowhere.invalid/' });
    await assert.rejects(unreachable, { code: 'navigation-failed', message: /NAME_NOT_RESOLVED/ });
    await call('navigate', { url: 'http://coffee.test/orders' });
    assert.match(await read(), /Orders of May/);
  });
});

/** Creates an extension that shows a frame in pages, as password managers do. */
function otherExtension(t: TestContext) {
  const folder = folderWith(t, {
    'frame.html': 'Passwords',
    'manifest.json': JSON.stringify({
      manifest_version: 3,
      name: 'Passwords',
      version: '1',
      web_accessible_resources: [{ resources: ['frame.html'], matches: ['<all_urls>'] }],
    }),
  });
  return { folder, page: `chrome-extension://${extensionIdOf(Buffer.from(folder))}/frame.html` };
}
