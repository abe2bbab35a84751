import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openPage, type PageConnection } from '../../../peers/simulated-user/page-connection.ts';
import { build } from '../../../scripts/build.ts';
import { eventually, until } from '../../../tests/support/until.ts';
import { createSeparateClipboard } from '../../common/separate-clipboard.ts';
import type { DesktopWindow, DevTools, GuestOptions } from '../platform.ts';
import { createTestBrowser, openSite, type Site } from './test-browser.ts';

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

test('loads pages in a guest, goes through its history, and reports address and title', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  const guest = await window.openGuest(OPEN);
  assert.deepEqual([guest.address, await guest.back(), guest.title], ['', false, '']);

  await guest.load(`${site.origin}/first`);
  await guest.load(`${site.origin}/second#part`);
  assert.equal(guest.address, `${site.origin}/second#part`);
  await eventually(() => guest.title === '/second' && !guest.loading);
  await guest.load(`${site.origin}/second#other`);
  assert.equal(guest.address, `${site.origin}/second#other`);
  assert.equal(await guest.back(), true);
  await eventually(() => guest.address === `${site.origin}/second#part` && !guest.loading);
  const loaded = new Promise((resolve) => {
    guest.onChanged(() => {
      if (!guest.loading && guest.address.endsWith('/first')) resolve(guest.title);
    });
  });
  assert.equal(await guest.back(), true);
  assert.equal(await loaded, '/first');
  assert.equal(await guest.back(), false);
  assert.equal(await guest.forward(), true);
  await eventually(() => guest.address === `${site.origin}/second#part`);
  const { length } = site.requests;
  guest.reload();
  await eventually(() => site.requests.length > length);

  await assert.rejects(guest.load('file:///etc/hostname'), { code: 'ERR_INVALID_URL' });
  let closed = 0;
  guest.onClosed(() => void closed++);
  guest.close();
  await eventually(() => guest.destroyed);
  assert.equal(closed, 1);
  await assert.rejects(guest.load(site.origin), { code: 'ERR_ABORTED' });
});

test("leaves a guest's page with an endless script by every kind of navigation", async (t) => {
  const site = await siteOf(t);
  const guest = await browser.openFor(t).openGuest(OPEN);
  const devTools = await guest.openDevTools();
  /** Resolves when the script runs. Until then, the page could still respond. */
  const hang = async () => {
    const { length } = site.requests;
    const script = "navigator.sendBeacon('/hanging'); for (;;);";
    await evaluate(devTools, `setTimeout(() => { ${script} }), 0`);
    await eventually(() => site.requests.length > length);
  };
  await guest.load(`${site.origin}/first`);
  await guest.load(`${site.origin}/second`);
  await hang();
  assert.equal(await guest.back(), true);
  await eventually(() => guest.address === `${site.origin}/first` && !guest.loading);
  await hang();
  const { length } = site.requests;
  guest.reload();
  await eventually(() => site.requests.length > length && !guest.loading);
  await hang();
  await guest.load(`${site.origin}/last`);
});

test('blocks requests by the filter, and reports the reason before the load fails', async (t) => {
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
  const devTools = await guest.openDevTools();
  await evaluate(
    devTools,
    `(async () => {
      await fetch('/private').catch(() => {});
      const socket = new WebSocket(location.origin.replace('http', 'ws') + '/private');
      await new Promise((resolve) => { socket.onclose = resolve; });
    })()`,
  );
  assert.deepEqual(refused, ['xmlhttprequest /private closed', 'websocket /private closed']);
  assert.deepEqual(site.requests, ['/moved', '/page']);
});

test('shows the page of a site that requests a password, without a password dialog', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t, (_path, response) => {
    response.writeHead(401, { 'www-authenticate': 'Basic', 'content-type': 'text/html' });
    response.end('<title>No entry</title>');
    return true;
  });
  const guest = await window.openGuest(OPEN);
  await guest.load(site.origin);
  await eventually(() => guest.title === 'No entry');
});

test('reports requests for new windows, and blocks forms that send data there', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t, (_path, response) => {
    response.end(`<form action="/sent" target="_blank"><button formmethod="post">send</button>
      <button>ask</button></form>`);
    return true;
  });
  const guest = await window.openGuest(OPEN);
  await guest.load(site.origin);
  const addresses: string[] = [];
  const blocked: unknown[] = [];
  guest.onNewWindow((address) => addresses.push(address));
  guest.onBlockedAction((action) => blocked.push(action));
  const devTools = await guest.openDevTools();
  await evaluate(
    devTools,
    `for (const button of document.querySelectorAll('button')) button.click()`,
  );
  await eventually(() => addresses.length > 0 && blocked.length > 0);
  assert.deepEqual(addresses, [`${site.origin}/sent?`]);
  assert.deepEqual(blocked, [{ type: 'form', address: `${site.origin}/sent` }]);
});

test('disables functions in guests whose requests pass no filter', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  const guest = await window.openGuest(OPEN);
  await guest.load(`${site.origin}/page`);
  const devTools = await guest.openDevTools();
  const register = `navigator.serviceWorker.register('/worker.js').then(() => 'runs', () => 'refused')`;
  assert.equal(await evaluate(devTools, register), 'refused');
  const kinds = ['SharedWorker', 'IdentityCredential', 'PaymentRequest'];
  const known = `${JSON.stringify(kinds)}.filter((kind) => kind in globalThis)`;
  assert.deepEqual(await evaluate(devTools, known), []);
  assert.deepEqual(site.requests, ['/page']);
});

test("lets a guest's page navigate to web sites only", async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  const guest = await window.openGuest(OPEN);
  await guest.load(`${site.origin}/page`);
  const devTools = await guest.openDevTools();
  const move = (address: string) =>
    evaluate(
      devTools,
      `navigation.navigate(${address}).committed.then(() => 'moved', () => 'refused')`,
    );
  const made = `URL.createObjectURL(new Blob(['<button>Pay</button>'], { type: 'text/html' }))`;
  for (const address of [made, "'about:blank'"]) assert.equal(await move(address), 'refused');
  assert.equal(await move("'#part'"), 'moved');
  assert.equal(guest.address, `${site.origin}/page#part`);
});

/** Page with a focused text field. The window's page reports the typed text. */
const FIELD = `<title>Form</title><input oninput="globalThis.app?.request('typed', [value])">
  <script>document.querySelector('input').focus()</script>`;

/** Opens the window's page and a guest, each with a text field. */
async function openFields(t: TestContext, window: DesktopWindow) {
  const site = await siteOf(t, (_path, response) => {
    response.end(FIELD);
    return true;
  });
  let inPage = '';
  browser.host.pageRequests.handle('typed', (_sender, [value]) => {
    inPage = String(value);
  });
  await window.page.load(site.origin);
  window.show();
  await eventually(() => window.focused);
  const guest = await window.openGuest(OPEN);
  guest.setAgentClipboard(createSeparateClipboard(assert.ifError));
  await guest.load(site.origin);
  const devTools = await guest.openDevTools();
  return {
    guest,
    devTools,
    inPage: () => inPage,
    inGuest: () => evaluate(devTools, 'document.querySelector("input").value'),
  };
}

test("never opens the user's mail program from a frame, and keeps the frame's page", async (t) => {
  const site = await siteOf(t);
  const guest = await browser.openFor(t).openGuest(OPEN);
  await guest.load(`${site.origin}/`);
  const devTools = await guest.openDevTools();
  const followed = `new Promise((resolve) => {
    document.body.innerHTML = '<iframe src="/inner"></iframe>';
    const [frame] = document.querySelectorAll('iframe');
    frame.onload = () => {
      frame.onload = () => resolve('left');
      const move = frame.contentWindow.navigation.navigate('mailto:ann@shop.test');
      move.committed.catch(({ name }) => resolve(name));
    };
  })`;
  assert.equal(await evaluate(devTools, followed), 'AbortError');

  const asks = `document.body.innerHTML = '<iframe src="mailto:ann@shop.test"></iframe>'`;
  await evaluate(devTools, asks);
  // The frame then shows a browser error, which the page cannot read.
  const refused = `document.querySelector('iframe').contentDocument === null`;
  await eventually(async () => (await evaluate(devTools, refused)) === true);
});

const KEY = { key: '!', modifiers: ['shift'], text: '!' } as const;
/** Unless the computer is busy, the agent borrows the keyboard for a shorter time. */
const BUSY_MS = 500;

/** Types like a quick user, who does not wait for the page. */
async function types(keyboard: PageConnection, word: string, interval: number): Promise<void> {
  for (const text of word) {
    const key = { key: text, text, windowsVirtualKeyCode: text.toUpperCase().charCodeAt(0) };
    void keyboard.send('Input.dispatchKeyEvent', { ...key, type: 'keyDown' });
    void keyboard.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
    await sleep(interval);
  }
}

test('lets the user and the agent type at the same time in different pages', async (t) => {
  const window = browser.openFor(t);
  const { guest, devTools, inPage, inGuest } = await openFields(t, window);
  // Like a real key, this goes to the focused page.
  const keyboard = await openPage(browser.profileDirectory, 'webview');
  t.after(keyboard.close);
  const word = 'conversation';
  const user = types(keyboard, word, 40);
  await eventually(() => inPage() !== '');
  await guest.press(KEY);
  const middle = { x: 20, y: 20, button: 'left', clickCount: 1 };
  await devTools.send('Input.dispatchMouseEvent', { ...middle, type: 'mousePressed' });
  await devTools.send('Input.dispatchMouseEvent', { ...middle, type: 'mouseReleased' });
  await user;
  assert.equal(await inGuest(), '!');
  await eventually(() => inPage() === word);
  // The focus returns a moment after the click.
  await eventually(async () => {
    if (inPage() === word) await keyboard.send('Input.insertText', { text: '.' });
    await sleep(50);
    return inPage().startsWith(`${word}.`);
  });
  assert.equal(window.focused, true);
});

test("keeps the user's keys in their order when the agent returns the keyboard", async (t) => {
  const window = browser.openFor(t);
  const { guest, inPage, inGuest } = await openFields(t, window);
  const keyboard = await openPage(browser.profileDirectory, 'webview');
  t.after(keyboard.close);
  // A returned key is recognized by its name, and nobody types the same letter twice this quickly.
  const word = 'abcdefghijklmnopqrstuvwxyz';
  // A held key repeats every 30 ms. If keys follow each other in 5 ms, a busy computer mixes them up.
  for (const interval of [10, 15, 20, 25]) {
    await until('an input of the agent that no busy computer delays', async () => {
      const before = inPage();
      let written = before;
      let isAgentDone = false;
      let user = Promise.resolve();
      const writes = async () => {
        while (!isAgentDone) {
          await types(keyboard, word, interval);
          written += word;
        }
      };
      // The agent waits for a pause before that.
      let borrowedAt = 0;
      await guest.press(KEY, async () => {
        borrowedAt = performance.now();
        user = writes();
      });
      const isBusy = performance.now() - borrowedAt > BUSY_MS;
      isAgentDone = true;
      await user;
      // Keys that a busy page reports too late can arrive in another order, or not at all.
      if (isBusy) {
        let text: string;
        do {
          text = inPage();
          await sleep(1000);
        } while (text !== inPage());
        return false;
      }
      await eventually(() => inPage().length >= written.length);
      assert.equal(inPage(), written);
      return true;
    });
  }
  assert.match(String(await inGuest()), /^!+$/);
});

test("keeps the user's focus in a web page while the agent types in another one", async (t) => {
  const window = browser.openFor(t);
  const { guest, inGuest } = await openFields(t, window);
  const field = '<input oninput="top.document.title = value" style="position: fixed; inset: 0">';
  const site = await siteOf(t, (path, response) => {
    const frame = '<iframe src="/field" style="position: fixed; inset: 0"></iframe>';
    response.end(path === '/frame' ? frame : field);
    return true;
  });
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  const mouse = { x: 120, y: 110, button: 'left', clickCount: 1 };
  const own = await window.openGuest(OPEN);
  const bounds = { x: 100, y: 100, width: 300, height: 200 };
  own.place({ bounds, visibleParts: [bounds] });
  const writes = (text: string) =>
    eventually(async () => {
      await outer.send('Input.insertText', { text });
      return own.title.includes(text);
    });
  for (const path of ['/field', '/frame']) {
    await own.load(site.origin + path);
    await eventually(async () => {
      await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
      await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
      await outer.send('Input.insertText', { text: 'a' });
      return own.title.includes('a');
    });
    await guest.press(KEY);
    await writes('b');
    await guest.press(KEY);
    await writes('c');
  }
  assert.equal(await inGuest(), '!!!!');
});

test("gives the user the focus after a click during the agent's typing", async (t) => {
  const window = browser.openFor(t);
  const { guest, inPage } = await openFields(t, window);
  const [outer, page] = await Promise.all([
    openPage(browser.profileDirectory, 'app'),
    openPage(browser.profileDirectory, 'webview'),
  ]);
  t.after(outer.close);
  t.after(page.close);
  const key = { key: 'a', text: 'a', windowsVirtualKeyCode: 65 };
  await eventually(async () => {
    await page.send('Input.dispatchKeyEvent', { ...key, type: 'keyDown' });
    await page.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
    return inPage() !== '';
  });
  const mouse = { x: 40, y: 20, button: 'left', clickCount: 1 };
  await guest.press(KEY, async () => {
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
    await eventually(async () => (await page.evaluate('document.hasFocus()')) === true);
  });
  await eventually(async () => {
    await outer.send('Input.insertText', { text: '.' });
    return inPage().includes('.');
  });
  assert.match(inPage(), /^[a.]+$/);
});

test("clicks quickly while the user types, and keeps the user's keys in their page", async (t) => {
  const window = browser.openFor(t);
  const { devTools, inPage, inGuest } = await openFields(t, window);
  // A slow page keeps the focus for longer.
  const slow = `heard = []; onkeydown = onkeyup = ({ key }) => heard.push(key);
    onmousedown = () => { for (const end = Date.now() + 500; Date.now() < end; ); }`;
  await evaluate(devTools, slow);
  const keyboard = await openPage(browser.profileDirectory, 'webview');
  t.after(keyboard.close);
  const press = async (text: string) => {
    const key = { key: text, text, windowsVirtualKeyCode: text.toUpperCase().charCodeAt(0) };
    await keyboard.send('Input.dispatchKeyEvent', { ...key, type: 'keyDown' });
    await keyboard.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
  };
  const click = { x: 20, y: 20, button: 'left', clickCount: 1 };
  const pressed = devTools.send('Input.dispatchMouseEvent', { ...click, type: 'mousePressed' });
  await sleep(200);
  await press('a');
  await pressed;
  await eventually(() => inPage() === 'a');

  let released = false;
  const typing = (async () => {
    while (!released) await press('b');
  })();
  const release = devTools.send('Input.dispatchMouseEvent', { ...click, type: 'mouseReleased' });
  assert.notEqual(await Promise.race([release, sleep(5000, 'late')]), 'late');
  released = true;
  await typing;
  assert.deepEqual([await inGuest(), await evaluate(devTools, 'heard')], ['', []]);
});

/** Checks that an input of the agent waits for the user, and that nothing arrives after its deadline. */
async function assertWaitsForUser({ guest, inGuest }: Awaited<ReturnType<typeof openFields>>) {
  const { promise: awaited, resolve: waitFor } = Promise.withResolvers<string>();
  const ending = new AbortController();
  const late = guest.press(KEY, undefined, { signal: ending.signal, waitFor });
  assert.equal(await Promise.race([awaited, late]), 'user');
  // A wait for a page that reports nothing ends sooner.
  await sleep(1500);
  ending.abort(new Error('The time is over.'));
  await assert.rejects(late, /The time is over/);
  assert.equal(await inGuest(), '');
}

test('types nothing after its deadline while the user writes a word', async (t) => {
  const fields = await openFields(t, browser.openFor(t));
  const keyboard = await openPage(browser.profileDirectory, 'webview');
  t.after(keyboard.close);
  const key = { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 };
  const composition = { text: 'ni', selectionStart: 2, selectionEnd: 2 };
  await keyboard.send('Input.dispatchKeyEvent', key);
  await keyboard.send('Input.imeSetComposition', composition);
  await assertWaitsForUser(fields);
  // The next word may begin after a correction.
  await keyboard.send('Input.insertText', { text: '你' });
  const correction = { key: 'Backspace', windowsVirtualKeyCode: 8 };
  await keyboard.send('Input.dispatchKeyEvent', { ...correction, type: 'rawKeyDown' });
  await keyboard.send('Input.dispatchKeyEvent', { ...correction, type: 'keyUp' });
  await assertWaitsForUser(fields);
});

test('leaves a list open that the user reads', async (t) => {
  const fields = await openFields(t, browser.openFor(t));
  const page = await openPage(browser.profileDirectory, 'webview');
  t.after(page.close);
  await page.evaluate(`document.body.innerHTML =
    '<select style="position: fixed; inset: 0 auto auto 0"><option>One<option>Two</select>'`);
  const mouse = { x: 10, y: 10, button: 'left', clickCount: 1 };
  // The list also gets the release of a real mouse, so that the page sees no click.
  await page.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
  // The page reports the list a moment after the press.
  await page.evaluate('new Promise((resolve) => setTimeout(resolve))');
  await assertWaitsForUser(fields);
  assert.equal(await page.evaluate(`document.querySelector('select').matches(':open')`), true);
});

test("tells the user's keys from those of the agent", async (t) => {
  const window = browser.openFor(t);
  const { guest, devTools, inPage, inGuest } = await openFields(t, window);
  await evaluate(devTools, 'released = []; onkeyup = ({ key }) => released.push(key)');
  const page = await openPage(browser.profileDirectory, 'webview');
  t.after(page.close);
  await page.evaluate(`commands = []; onkeydown = ({ ctrlKey, key, code, keyCode }) => {
    if (ctrlKey) commands.push([key, code, keyCode].join(' '));
  }`);
  const press = async (key: object) => {
    await page.send('Input.dispatchKeyEvent', { ...key, type: 'keyDown' });
    await page.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
  };
  await guest.press(KEY, async () => {
    // "Select all" on a Russian keyboard follows a letter.
    await press({ key: 't', text: 't', windowsVirtualKeyCode: 84 });
    await press({ key: 'ф', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2 });
  });
  await eventually(async () => String(await page.evaluate('commands')) === 'ф KeyA 65');
  await eventually(() => inPage() === 't');
  assert.equal(await inGuest(), '!');
  assert.deepEqual(new Set(Object(await evaluate(devTools, 'released'))), new Set(['!']));
});

test("copies and pastes for the agent without touching the user's clipboard", async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t, (_path, response) => {
    response.end(`<input id=field value="of the page"><button id=select>Copy</button>
      <button id=write style="display: block">Copy</button><div id=editor contenteditable>rich</div><script>
        select.onclick = () => { field.select(); copied = document.execCommand('copy'); };
        write.onclick = () => { writes = true; document.execCommand('copy'); };
        writes = false;
        document.oncopy = (event) => {
          if (!writes) return;
          event.clipboardData.setData('text/plain', 'written');
          event.preventDefault();
        };
        heard = [];
        document.onpaste = ({ clipboardData }) => heard.push(clipboardData.getData('text/plain'));
      </script>`);
    return true;
  });
  await window.page.load(site.origin);
  window.show();
  await eventually(() => window.focused);
  const open = async () => {
    const guest = await window.openGuest(OPEN);
    await guest.load(site.origin);
    const devTools = await guest.openDevTools();
    const press = (key: string) => guest.press({ key, modifiers: ['control'], text: undefined });
    return {
      guest,
      press,
      run: (expression: string) => evaluate(devTools, expression),
      async click(id: string) {
        const at = `(({ x, y }) => ({ x: x + 5, y: y + 5 }))(${id}.getBoundingClientRect())`;
        const click = { ...Object(await evaluate(devTools, at)), button: 'left', clickCount: 1 };
        await devTools.send('Input.dispatchMouseEvent', { ...click, type: 'mousePressed' });
        await devTools.send('Input.dispatchMouseEvent', { ...click, type: 'mouseReleased' });
      },
      async pastes(into = 'field') {
        await evaluate(
          devTools,
          `${into}.value = ${into}.innerText = heard.length = ''; ${into}.focus()`,
        );
        await press('v');
        return evaluate(devTools, `[${into}.value || ${into}.innerText, ...heard]`);
      },
    };
  };
  const [agent, user] = [await open(), await open()];
  const secret = 'what the user has copied';
  await browser.host.clipboard.writeText(secret);
  const clipboard = createSeparateClipboard(assert.ifError);
  agent.guest.setAgentClipboard(clipboard);
  assert.deepEqual(await agent.pastes(), ['', '']);

  await agent.run('field.value = "of the page"');
  await agent.click('select');
  assert.equal(await agent.run('copied'), true);
  for (const place of ['field', 'editor']) {
    assert.deepEqual(await agent.pastes(place), ['of the page', 'of the page']);
  }
  // The caret stays in the field when a button takes the focus.
  await agent.run('field.value = "mine"; field.select(); select.focus()');
  for (const key of ['v', 'x']) await agent.press(key);
  // Without a selection, there is nothing to cut.
  await agent.run('field.focus(); field.setSelectionRange(4, 4)');
  await agent.press('x');
  assert.equal(await agent.run('field.value'), 'mine');
  await agent.click('write');
  await agent.guest.load(`${site.origin}/next`);
  assert.deepEqual(await agent.pastes(), ['written', 'written']);
  assert.deepEqual(await user.pastes(), [secret, secret]);
  // The agent copies in the user's Chrome, too.
  assert.equal(clipboard.text, 'written');
  clipboard.copy('elsewhere');
  await eventually(async () => Object(await agent.pastes())[0] === 'elsewhere');

  agent.guest.setAgentClipboard(undefined);
  assert.deepEqual(await agent.pastes(), [secret, secret]);
});

test('lets the agent wait while a message to the user is open', async (t) => {
  const window = browser.openFor(t);
  const fields = await openFields(t, window);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  const message = { title: '', message: 'Erase?', detail: '', buttons: ['No', 'Yes'] };
  const answered = browser.host.showMessage(
    { ...message, defaultIndex: 1, cancelIndex: 0 },
    window,
  );
  await eventually(
    async () => (await outer.evaluate(`document.querySelector('dialog:modal') !== null`)) === true,
  );
  const pressed = fields.guest.press({ key: 'Enter', modifiers: [], text: '\r' });
  await assertWaitsForUser(fields);
  const closing = await window.openGuest(OPEN);
  const pause = closing.untilPause(true, AbortSignal.timeout(5000));
  closing.close();
  await pause;
  await outer.evaluate(`document.querySelector('dialog:modal button').click()`);
  assert.equal(await answered, 0);
  await pressed;
});

test("blocks the browser's shortcuts in frames that have their own process", async (t) => {
  const window = browser.openFor(t);
  const frame = `<script>
    const tell = (event) => setTimeout(() => top.postMessage([event.type, event.defaultPrevented], '*'));
    for (const type of ['wheel', 'contextmenu']) addEventListener(type, tell);
  </script>`;
  const site = await siteOf(t, (path, response) => {
    const otherSite = `src="${site.origin.replace('127.0.0.1', 'localhost')}/frame"`;
    const content = path === '/sandbox' ? `sandbox="allow-scripts" srcdoc="${frame}"` : otherSite;
    const around = `<script>heard = []; onmessage = ({ data }) => heard.push(data.join(' '))</script>
      <iframe ${content} style="position: fixed; inset: 0"></iframe>`;
    response.end(path === '/frame' ? frame : around);
    return true;
  });
  await window.page.load(`${site.origin}/frame`);
  window.show();
  const guest = await window.openGuest(OPEN);
  const bounds = { x: 0, y: 0, width: 300, height: 200 };
  guest.place({ bounds, visibleParts: [bounds] });
  const devTools = await guest.openDevTools();
  const refuses = (heard: string, ...mouse: readonly object[]) =>
    eventually(async () => {
      // The frame may not receive mouse events yet.
      for (const event of mouse) {
        await devTools.send('Input.dispatchMouseEvent', { x: 40, y: 40, ...event });
      }
      return Object(await evaluate(devTools, 'heard')).includes(`${heard} true`);
    });
  const press = { button: 'right', clickCount: 1 };
  for (const path of ['other-site', 'sandbox']) {
    await guest.load(`${site.origin}/${path}`);
    await refuses('wheel', { type: 'mouseWheel', deltaX: 0, deltaY: -120, modifiers: 2 });
    await refuses(
      'contextmenu',
      { type: 'mousePressed', ...press },
      { type: 'mouseReleased', ...press },
    );
  }
});

test('takes screenshots of an invisible guest', async (t) => {
  const window = browser.openFor(t);
  const { guest } = await openFields(t, window);
  const area = { x: 10, y: 10, width: 60, height: 40 };
  const picture = Buffer.from(await guest.capture({ type: 'png', area, scale: 0.5 }));
  assert.deepEqual([picture.readUInt32BE(16), picture.readUInt32BE(20)], [30, 20]);
});

test('shows only the visible parts of a guest, and passes other clicks to the page', async (t) => {
  const window = browser.openFor(t);
  const clicks = '<script>onmousedown = ({ x, y }) => { document.title = [x, y]; }</script>';
  const site = await siteOf(t, (path, response) => {
    response.end(`<title>${path}</title>${clicks}`);
    return true;
  });
  await window.page.load(`${site.origin}/page`);
  window.show();
  const guest = await window.openGuest(OPEN);
  await guest.load(`${site.origin}/guest`);
  const bounds = { x: 100, y: 100, width: 300, height: 200 };
  guest.place({ bounds, visibleParts: [{ ...bounds, width: 200 }] });

  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  const page = await openPage(browser.profileDirectory, 'webview', (address) =>
    address.endsWith('/page'),
  );
  t.after(page.close);
  const click = async (x: number, y: number) => {
    const mouse = { x, y, button: 'left', clickCount: 1 };
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
  };
  await eventually(async () => {
    await click(150, 130);
    return guest.title === '50,30';
  });
  await click(350, 130);
  await eventually(async () => (await page.evaluate('document.title')) === '350,130');
  guest.place({ bounds, visibleParts: [bounds], ignoresClicks: true });
  await eventually(async () => {
    await click(150, 130);
    return (await page.evaluate('document.title')) === '150,130';
  });
  guest.place({ bounds, visibleParts: [bounds] });
  window.page.setZoomLevel(1);
  await eventually(async () => {
    await click(170, 130);
    return guest.title === '50,10';
  });
});

test('stores the data of a persistent partition in a folder with its name', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  const guest = await window.openGuest({ ...OPEN, partition: 'persist:by-name' });
  await guest.load(site.origin);
  assert.ok(existsSync(join(browser.partitionsDirectory, 'by-name', 'Local Storage')));
});

test('frees the memory of closed guests', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  await window.page.load(site.origin);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  const countFrames = async () => {
    const expression = "Object.getPrototypeOf(document.createElement('controlledframe'))";
    const { result } = await outer.send('Runtime.evaluate', { expression });
    const prototype = { prototypeObjectId: Object(result).objectId };
    // Collects garbage first.
    const { objects } = await outer.send('Runtime.queryObjects', prototype);
    const functionDeclaration = 'function () { return this.length }';
    const { objectId } = Object(objects);
    const count = await outer.send('Runtime.callFunctionOn', { objectId, functionDeclaration });
    return Object(count.result).value;
  };
  const before = await countFrames();
  assert.ok(before > 0);
  for (let turn = 0; turn < 3; turn += 1) {
    const guest = await window.openGuest(OPEN);
    await guest.load(site.origin);
    guest.close();
    await eventually(() => guest.destroyed);
  }
  // The last element may be in use for a moment longer.
  await eventually(async () => (await countFrames()) <= before);
});
