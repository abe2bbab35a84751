import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { after, before, type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { openPage } from '../../../peers/simulated-user/page-connection.ts';
import { createSimulatedUser } from '../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../scripts/build.ts';
import { processesOf } from '../../../tests/support/processes.ts';
import { eventually } from '../../../tests/support/until.ts';
import {
  APP_PARTITION,
  type ConsoleError,
  type ContextMenuRequest,
  type LostProcess,
  NavigationError,
  type PermissionRequest,
  type ProcessLoss,
} from '../platform.ts';
import { createTestBrowser, openSite, type Site } from './test-browser.ts';

await build();
const browser = createTestBrowser();
const user = createSimulatedUser(browser.profileDirectory);
before(() => browser.host.start());
after(() => browser.end());

async function siteOf(test: TestContext, ...options: Parameters<typeof openSite>): Promise<Site> {
  const site = await openSite(...options);
  test.after(site.close);
  return site;
}

const ownPage = (name: string) => pathToFileURL(`${browser.ownPagesDirectory}/${name}`).href;

test('resolves a load when the page has loaded, and gives the reason when it fails', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path === '/moved') response.writeHead(302, { location: '/there' }).end();
    return path === '/moved' || path === '/silent';
  });
  const closed = await openSite();
  closed.close();
  const codeOf = (load: Promise<void>) =>
    load.then(
      () => 'loaded',
      (error: unknown) => (error instanceof NavigationError ? error.code : error),
    );

  assert.equal(page.address, '');
  await page.load(`${site.origin}/moved`);
  assert.equal(page.address, `${site.origin}/there`);
  assert.equal(await user.text(), '/there');

  const overtaken = codeOf(page.load(`${site.origin}/silent`));
  const stopped = codeOf(page.load(`${site.origin}/silent`));
  assert.equal(await overtaken, 'ERR_ABORTED');
  await eventually(() => site.requests.includes('/silent'));
  page.stop();
  assert.equal(await stopped, 'ERR_ABORTED');
  assert.equal(page.address, `${site.origin}/there`);

  assert.equal(await codeOf(page.load(closed.origin)), 'ERR_CONNECTION_REFUSED');
  assert.equal(page.address, '');
  assert.equal(await codeOf(page.load(ownPage('missing.html'))), 'ERR_FILE_NOT_FOUND');
  assert.equal(await codeOf(page.load(ownPage('../package.json'))), 'ERR_FILE_NOT_FOUND');
  assert.equal(await codeOf(page.load(site.origin)), 'loaded');
});

test('finishes a load that replaces another one at any moment', {
  timeout: 30_000,
}, async (t) => {
  const { page } = browser.openFor(t);
  for (let pause = 0; pause < 60; pause += 6) {
    page.load(ownPage('splash.html')).catch(() => {});
    await sleep(pause);
    page.stop();
    await page.load(ownPage('splash.html'));
  }
});

test('does not replace a loading page when the user reloads', async (t) => {
  const { page } = browser.openFor(t);
  const held: ServerResponse[] = [];
  const site = await siteOf(t, (_path, response) => {
    held.push(response);
    return true;
  });
  await page.load(ownPage('splash.html'));
  const loading = page.load(site.origin);
  await eventually(() => held.length === 1);
  page.reload();
  held[0]?.end('there');
  await loading;
  assert.equal(await user.text(), 'there');
});

test('keeps the page when a reload fails, and reports the reason', async (t) => {
  const { page } = browser.openFor(t);
  const site = await openSite();
  await page.load(site.origin);
  const failures: string[] = [];
  page.onLoadFailed((error) => failures.push(error.message));
  site.close();
  page.reload();
  await eventually(() => failures.length === 1);
  assert.match(String(failures), /^ConnectionRefused loading url=http:/);
  assert.equal(await user.text(), '/');
});

test('reloads and leaves a page with an endless script', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t);
  const countRequests = (path: string) => site.requests.filter((one) => one === path).length;
  /** Resolves when the script runs. Until then, the page could still respond. */
  const hang = async (before = "addEventListener('beforeunload', () => {})") => {
    const count = countRequests('/hanging');
    await page.evaluate(`${before};
      setTimeout(() => { navigator.sendBeacon('/hanging'); for (;;); }); 0`);
    await eventually(() => countRequests('/hanging') > count);
  };
  await page.load(`${site.origin}/hangs`);
  await hang();
  page.reload();
  await eventually(() => countRequests('/hangs') === 2);
  await eventually(async () => (await user.text()) === '/hangs');
  await hang();
  page.reload();
  await page.load(`${site.origin}/next`);
  // This page has no "beforeunload" listener.
  await hang('');
  await page.load(`${site.origin}/last`);
  await hang();
  await page.load(ownPage('splash.html'));
});

test("opens the app's own pages only for the app itself", async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t);
  const address = `${ownPage('splash.html')}?theme=dark&locale=en&x=%E4%B8%AD#top`;
  await page.load(address);
  assert.equal(page.address, address);
  assert.equal(await user.evaluate('app.address'), address);
  // Its script and style sheet have loaded.
  assert.match(await user.text(), /Starting/);
  assert.equal(await user.evaluate('getComputedStyle(document.body).display'), 'grid');

  const real = String(await user.evaluate('location.href'));
  await page.load(site.origin);
  for (const move of [
    `location.href = ${JSON.stringify(real)}`,
    `location.href = 'http://shell.localhost/'`,
    `location.href = ${JSON.stringify(address)}`,
    'history.back()',
    `document.body.append(Object.assign(document.createElement('iframe'), { src: ${JSON.stringify(real)} }))`,
    `fetch(${JSON.stringify(real)}, { mode: 'no-cors' }).then(() => document.body.append('reached'), () => {})`,
  ]) {
    await user.evaluate(`${move}; undefined`);
    // A late navigation must not replace the page either.
    await user.evaluate('new Promise((resolve) => setTimeout(resolve, 100))');
    assert.equal(page.address, `${site.origin}/`, move);
    assert.doesNotMatch(await user.text(), /Starting|reached/, move);
    assert.equal(await user.evaluate('frames[0]?.document?.title || ""'), '', move);
  }
});

test('reports a navigation by the page before any request is sent', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path === '/moved') response.writeHead(302, { location: '/forbidden' }).end();
    return path === '/moved';
  });
  const recorded: string[] = [];
  page.onNavigation((event) => {
    recorded.push(event.address.replace(site.origin, ''));
    if (event.address.endsWith('/forbidden')) event.preventDefault();
  });
  const opened: string[] = [];
  page.onNewWindow((address) => void opened.push(address));

  await page.load(`${site.origin}/start`);
  assert.deepEqual(recorded, []);
  await user.evaluate('location.href = "/forbidden"');
  await user.evaluate('location.href = "/moved"');
  await eventually(() => recorded.length === 3);
  // The browser accepts this host, but Node.js does not.
  await user.evaluate('location.href = "http://no host/forbidden"');
  await eventually(() => recorded.length === 4);
  await user.evaluate('location.href = "/allowed"');
  await eventually(() => page.address === `${site.origin}/allowed`);
  assert.deepEqual(recorded, [
    '/forbidden',
    '/moved',
    '/forbidden',
    'http://no%20host/forbidden',
    '/allowed',
  ]);
  assert.deepEqual(site.requests, ['/start', '/moved', '/allowed']);

  await user.evaluate('open("/elsewhere"); undefined');
  await eventually(() => opened.length === 1);
  assert.deepEqual(opened, [`${site.origin}/elsewhere`]);
});

test('keeps the page when its link leads to an error or a mere file', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path === '/missing') response.writeHead(404).end('Not found');
    if (path === '/broken') response.destroy();
    if (path === '/notes') response.writeHead(200, { 'content-type': 'text/plain' }).end('Notes');
    // The image never arrives, so the page never finishes loading.
    if (path === '/loading') response.end('<img src="/silent">');
    return ['/missing', '/broken', '/notes', '/loading', '/silent'].includes(path);
  });
  const opened: string[] = [];
  page.onNewWindow((address) => void opened.push(address));
  for (const path of ['/page', '/loading']) {
    page.load(site.origin + path).catch(() => {});
    await eventually(() => page.address === site.origin + path);
    await user.evaluate('globalThis.kept = true');
    for (const address of ['/missing', '/broken', '/notes', 'about:blank', 'tel:1', 'vscode:x']) {
      await user.evaluate(`document.body.innerHTML = '<a href="${address}">leave</a>'; undefined`);
      await user.clicks('leave');
      await user.evaluate('new Promise((resolve) => setTimeout(resolve, 200))');
      assert.equal(await user.evaluate('globalThis.kept'), true, `${path}: ${address}`);
    }
    // A file opens in a new window.
    assert.deepEqual(opened.splice(0), [`${site.origin}/notes`]);
  }
  await page.load(`${site.origin}/missing`);
  assert.equal(await user.text(), 'Not found');
});

test('keeps the page when a frame tries to replace it with a page of its own', async (t) => {
  const window = browser.openFor(t);
  const { page } = window;
  // The image never arrives, so the page never finishes loading.
  const loading = '<h1>Still loading</h1><img src="/silent">';
  const reloading = `${loading}<script>
    if (!sessionStorage.reloaded) location.reload(sessionStorage.reloaded = true);
  </script>`;
  const pages: Readonly<Record<string, string>> = { '/loading': loading, '/reloading': reloading };
  const site = await siteOf(t, (path, response) => {
    if (pages[path]) response.end(pages[path]);
    return path === '/silent' || path in pages;
  });
  let made = '';
  const other = await siteOf(t, (_path, response) => {
    response.end(`<script>onclick = () => { top.location = ${made}; }</script>`);
    return true;
  });
  await page.load(`${site.origin}/page`);
  window.show();
  const mouse = await openPage(browser.profileDirectory, 'webview');
  t.after(mouse.close);
  const middle = { x: 40, y: 40, button: 'left', clickCount: 1 };
  const blob = `URL.createObjectURL(new Blob(['<h1>Sign in</h1>'], { type: 'text/html' }))`;
  const visits = [
    { path: '/page', text: '/page', requests: 2 },
    { path: '/loading', text: 'Still loading', requests: 1 },
    { path: '/reloading', text: 'Still loading', requests: 2 },
  ];
  for (const { path, text, requests } of visits) {
    const requested = () => site.requests.filter((request) => request === path).length;
    page.load(`${site.origin}${path}`).catch(() => {});
    await eventually(async () => requested() === requests && (await user.text()) === text);
    for (made of [blob, `'about:blank'`, `'about:srcdoc'`]) {
      const before = requested();
      await user.evaluate(`new Promise((resolve) => {
        document.body.innerHTML = '<iframe src="${other.origin}" style="all: unset">';
        document.querySelector('iframe').onload = () => resolve();
      })`);
      await eventually(async () => {
        await mouse.send('Input.dispatchMouseEvent', { ...middle, type: 'mousePressed' });
        await mouse.send('Input.dispatchMouseEvent', { ...middle, type: 'mouseReleased' });
        return requested() > before;
      });
      // Another page may take its place for a moment.
      await user.sees(text);
      assert.equal(page.address, `${site.origin}${path}`);
    }
  }
});

test('handles right clicks and shortcuts of the app in frames, too', async (t) => {
  let pressed = 0;
  const window = browser.openFor(t, { shortcuts: { u: () => void pressed++ } });
  const recorded = new Map<string | undefined, ContextMenuRequest>();
  window.onContextMenu((request) => void recorded.set(request.link, request));
  const frame = (name: string) =>
    `<body style="margin: 0"><a href="https://${name}.test/">Link</a>`;
  const other = await siteOf(t, (_path, response) => {
    response.end(frame('other'));
    return true;
  });
  const site = await siteOf(t, (_path, response) => {
    response.end(`<style>iframe { position: absolute; left: 200px; border: 5px solid }</style>
      <iframe style="top: 100px" srcdoc='${frame('own')}'></iframe>
      <iframe style="top: 300px" src="${other.origin}"></iframe>`);
    return true;
  });
  await window.page.load(site.origin);
  window.show();
  await eventually(() => window.focused);
  const hand = await openPage(browser.profileDirectory, 'webview');
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(() => [hand, outer].map(({ close }) => close()));
  const click = async (x: number, y: number, button: string) => {
    const mouse = { x, y, button, clickCount: 1 };
    await hand.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await hand.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
  };
  const places = { own: 115, other: 315 };
  for (const [name, y] of Object.entries(places)) {
    const link = `https://${name}.test/`;
    await eventually(async () => {
      // The frame may not receive mouse events yet.
      await click(215, y, 'right');
      return recorded.has(link);
    });
    recorded.get(link)?.popUp([{ label: 'Here', run() {} }]);
    const menu = `(({ left, top }) => [left, top])(
      document.querySelector('.menu[open]')?.getBoundingClientRect() ?? {})`;
    await eventually(async () => isDeepStrictEqual(await outer.evaluate(menu), [215, y]));
    await outer.evaluate(`document.querySelector('.menu[open]').close()`);
    // The menu's "Copy" needs the focus in the frame.
    await eventually(
      async () => (await hand.evaluate('document.activeElement.tagName')) === 'IFRAME',
    );

    pressed = 0;
    const key = { key: 'u', code: 'KeyU', windowsVirtualKeyCode: 85, modifiers: 2 };
    await eventually(async () => {
      await click(400, y, 'left');
      await hand.send('Input.dispatchKeyEvent', { ...key, type: 'rawKeyDown' });
      await hand.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
      return pressed > 0;
    });
  }
});

test('lets a frame of another server open windows only after a click, and never notify', async (t) => {
  const window = browser.openFor(t);
  const { page } = window;
  const site = await siteOf(t);
  // For the browser, all ports of this computer are one site.
  const other = await siteOf(t, (_path, response) => {
    response.end(`<script>
      parent.postMessage(typeof Notification, '*');
      open('https://ads.test/by-itself');
      onclick = () => open('https://ads.test/by-click');
    </script>`);
    return true;
  });
  const opened: string[] = [];
  page.onNewWindow((address) => void opened.push(address));
  page.setPermissionPolicy(() => true);
  await page.load(site.origin);
  window.show();
  const received = await user.evaluate(`new Promise((resolve) => {
    onmessage = ({ data }) => resolve(data);
    document.body.innerHTML = '<iframe src="${other.origin}" style="all: unset">';
  })`);
  assert.deepEqual(
    [received, await user.evaluate('Notification.permission')],
    ['undefined', 'granted'],
  );
  await user.evaluate('open("https://ads.test/by-page"); undefined');
  await eventually(() => opened.length === 1);
  const mouse = await openPage(browser.profileDirectory, 'webview');
  t.after(mouse.close);
  const middle = { x: 40, y: 40, button: 'left', clickCount: 1 };
  await eventually(async () => {
    await mouse.send('Input.dispatchMouseEvent', { ...middle, type: 'mousePressed' });
    await mouse.send('Input.dispatchMouseEvent', { ...middle, type: 'mouseReleased' });
    return opened.length > 1;
  });
  assert.deepEqual([...new Set(opened)], ['https://ads.test/by-page', 'https://ads.test/by-click']);
});

test('keeps the cookies of a local server apart from other local servers', async (t) => {
  const { page } = browser.openFor(t);
  const toPage = new Map<string, string | undefined>();
  const site = await siteOf(t, (path, response) => {
    toPage.set(path, response.req.headers.cookie);
    response.setHeader('set-cookie', 'secret=own; HttpOnly');
    return false;
  });
  const { host } = new URL(site.origin);
  const toOther: (string | undefined)[] = [];
  const other = await siteOf(t, (_path, response) => {
    toOther.push(response.req.headers.cookie);
    response.setHeader('set-cookie', 'secret=stolen');
    response.end(`<script>
      const order = fetch('${site.origin}/order', { method: 'POST', mode: 'no-cors', credentials: 'include' });
      const socket = new WebSocket('ws://${host}/frame-socket');
      socket.onerror = () => order.then(() => parent.postMessage('', '*'));
    </script>`);
    return true;
  });
  await page.load(site.origin);
  await user.evaluate(`new Promise((resolve) => {
    onmessage = () => fetch('${other.origin}/', { mode: 'no-cors' })
      .then(() => fetch('/by-page'))
      .then(() => { new WebSocket('/page-socket').onerror = () => resolve(); });
    const frame = Object.assign(document.createElement('iframe'), { src: '${other.origin}/frame' });
    document.body.append(frame);
  })`);
  assert.deepEqual(toOther, [undefined, undefined]);
  const [cookie] = await browser.host.partition(APP_PARTITION).cookies(site.origin);
  assert.equal(Object(cookie).value, 'own');
  assert.deepEqual(Object.fromEntries(toPage), {
    '/': undefined,
    '/order': undefined,
    '/frame-socket': undefined,
    '/by-page': 'secret=own',
    '/page-socket': 'secret=own',
  });
});

test('keeps the page signed in after a crash of the network process', async (t) => {
  const { page } = browser.openFor(t);
  const cookies: (string | undefined)[] = [];
  const site = await siteOf(t, (_path, response) => {
    cookies.push(response.req.headers.cookie);
    if (cookies.length === 1) response.setHeader('set-cookie', 'signed=in; HttpOnly');
    return false;
  });
  await page.load(site.origin);
  await user.evaluate('kept = true');
  const network = processesOf(browser.profileDirectory).find(({ commandLine }) =>
    commandLine.includes('network.mojom.NetworkService'),
  );
  process.kill(network?.id ?? 0, 'SIGKILL');
  await eventually(async () => {
    // A request that was pending at the crash never gets a response.
    const signal = 'signal: AbortSignal.timeout(1000)';
    await user.evaluate(`fetch("/again", { ${signal} }).then(() => 0, () => 0)`);
    return cookies.length > 1 && /signed=in/.test(String(cookies.at(-1)));
  });
  assert.equal(await user.evaluate('kept'), true);
});

test('lets no service worker of an earlier page respond for its server', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path !== '/worker.js') return false;
    response.setHeader('content-type', 'text/javascript');
    response.end(`onfetch = (event) => event.respondWith(new Response('I am the server'))`);
    return true;
  });
  await page.load(site.origin);
  await user.evaluate(`navigator.serviceWorker.register('/worker.js')
    .then(() => navigator.serviceWorker.ready).then(() => 0)`);
  await page.load(`${site.origin}/?token=1`);
  assert.equal(await user.text(), '/?token=1');
});

test('does not keep logged objects in memory', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t);
  await page.load(site.origin);
  await user.evaluate(`globalThis.logged = Array.from({ length: 3000 }, (_, index) => {
    const entry = { index };
    console.log(entry);
    return new WeakRef(entry);
  }); undefined`);
  const memory = await openPage(browser.profileDirectory, 'webview');
  t.after(memory.close);
  await memory.send('HeapProfiler.collectGarbage', {});
  // The browser always keeps the latest thousand logs.
  const kept = await user.evaluate('logged.filter((entry) => entry.deref()).length');
  assert.ok(Number(kept) <= 1000, `${kept}`);
});

test('closes dialogs of a hidden page, and leaves a page that asks to stay', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t);
  await page.load(site.origin);
  assert.deepEqual(await user.evaluate('alert(1); [confirm("?"), prompt("?")]'), [false, null]);
  await user.evaluate('onbeforeunload = (event) => event.preventDefault(); undefined');
  await user.presses('Tab');
  await page.load(`${site.origin}/next`);
  assert.equal(await user.text(), '/next');
});

test('reads and removes cookies, and clears the cache', async (t) => {
  const pages = browser.host.partition(APP_PARTITION);
  await pages.erase();
  const { page } = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path === '/lasting.js') {
      response.writeHead(200, { 'cache-control': 'max-age=3600' }).end();
      return true;
    }
    response.setHeader('set-cookie', ['kept=1', 'dropped=1; HttpOnly']);
    response.end('<script src="/lasting.js"></script>');
    return true;
  });
  const loads = async () => {
    site.requests.length = 0;
    await page.load(`${site.origin}/page`);
    return site.requests;
  };
  await loads();
  assert.deepEqual(await loads(), ['/page']);
  await pages.clearHttpCache();
  assert.deepEqual(await loads(), ['/page', '/lasting.js']);

  await pages.removeCookie(site.origin, 'dropped');
  const names = (await pages.cookies(site.origin)).map(({ name }) => name);
  assert.deepEqual(names, ['kept']);
});

test('keeps the data of each partition apart, and erases it without an open page', async () => {
  await browser.host.partition(APP_PARTITION).erase();
  const site = await openSite((path, response) => {
    response.setHeader('set-cookie', `${path.slice(1)}=1; max-age=1000`);
    return false;
  });
  const window = browser.open();
  const filter = { script: 'decideBy(() => undefined)', facts: undefined };
  const guest = await window.openGuest({ partition: 'persist:other', filter });
  await window.page.load(`${site.origin}/app`);
  await guest.load(`${site.origin}/guest`);
  window.close();
  await eventually(() => window.destroyed && guest.destroyed);
  site.close();

  const cookiesIn = async (name: string) =>
    (await browser.host.partition(name).cookies(site.origin)).map(({ name }) => name);
  assert.deepEqual(await cookiesIn('persist:other'), ['guest']);
  await browser.host.partition('persist:other').erase();
  assert.deepEqual(await cookiesIn('persist:other'), []);
  assert.deepEqual(await cookiesIn(APP_PARTITION), ['app']);
});

test("gives an overlay its own bridge and zoom, and keeps it when the window's page loads", async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  await window.page.load(site.origin);
  window.show();
  const reported: unknown[] = [];
  browser.host.pageRequests.handle('size', (sender, [size]) => {
    reported.push([sender.page === overlay.page, size]);
  });
  const bridge = {
    script: `const tell = () => host.request('size', [[innerWidth, innerHeight, devicePixelRatio]]);
      addEventListener('resize', tell); addEventListener('load', tell)`,
    arguments: [],
    initialData: () => undefined,
  };
  const bounds = { x: 700, y: 0, width: 44, height: 36 };
  const overlay = window.openOverlay({ bridge, bounds });
  window.page.setZoomLevel(2);
  await overlay.page.load(site.origin);
  overlay.setBounds({ ...bounds, width: 304, height: 400 });
  await window.page.load(`${site.origin}/next`);
  await eventually(() => reported.length === 2);
  assert.deepEqual(reported, [
    [true, [44, 36, 1]],
    [true, [304, 400, 1]],
  ]);
  overlay.close();
  await assert.rejects(overlay.page.load(site.origin), { code: 'ERR_ABORTED' });
});

test('grants permissions by the policy, but never a camera', async (t) => {
  const window = browser.openFor(t);
  const { page } = window;
  const site = await siteOf(t);
  window.show();
  const request = (constraints: string) =>
    user.evaluate(
      `navigator.mediaDevices.getUserMedia(${constraints}).then(() => 'granted', ({ name }) => name)`,
    );
  await page.load(site.origin);
  assert.equal(await request('{ audio: true }'), 'NotAllowedError');

  const questions: PermissionRequest[] = [];
  page.setPermissionPolicy((question) => {
    questions.push(question);
    return question.permission !== 'other';
  });
  await page.load(`${site.origin}/allowed`);
  assert.equal(await user.evaluate('Notification.permission'), 'granted');
  assert.equal(await request('{ audio: true }'), 'granted');
  assert.equal(await request('{ audio: true, video: true }'), 'NotAllowedError');
  assert.deepEqual(questions.at(-1), {
    permission: 'media',
    address: page.address,
    mainFrame: true,
    mediaTypes: ['audio'],
  });
});

test('reports how a renderer process ended, and recovers its page', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path === '/unfinished') response.write('<h1>half</h1>');
    return path === '/unfinished';
  });
  const lost: LostProcess[] = [];
  const losses: ProcessLoss[] = [];
  t.after(browser.host.onProcessLost((loss) => void lost.push(loss)));
  page.onCrashed((loss) => void losses.push(loss));
  await page.load(`${site.origin}/page`);

  const command = async (method: string) => {
    const connection = await openPage(browser.profileDirectory, 'webview');
    void connection.send(method, {}).catch(() => {});
    return connection.close;
  };
  const close = await command('Page.crash');
  await eventually(() => losses.length === 1);
  close();
  await page.recover();
  assert.equal(await user.text(), '/page');
  assert.match(String(await user.evaluate('app.address')), /\/page$/);

  const loading = page.load(`${site.origin}/unfinished`);
  await user.sees('half');
  const closeSecond = await command('Page.crash');
  await eventually(() => losses.length === 2);
  closeSecond();
  await page.recover();
  await eventually(() => site.requests.filter((path) => path === '/unfinished').length === 2);
  page.stop();
  await assert.rejects(loading, { code: 'ERR_ABORTED' });

  const graphics = processesOf(browser.profileDirectory).find(({ commandLine }) =>
    commandLine.includes('--type=gpu-process'),
  );
  assert.ok(graphics);
  process.kill(graphics.id, 'SIGSEGV');
  await eventually(() => lost.length === 3);
  assert.ok(Object.keys(await browser.host.graphicsStatus()).length > 0);
  const exitCode = losses[0]?.exitCode ?? 0;
  assert.ok([4, 5].includes(exitCode), 'SIGILL with the sandbox, or SIGTRAP without');
  const crash = { reason: 'crashed', exitCode };
  assert.deepEqual(losses, [crash, crash]);
  const ofPage = { type: 'page', ...crash, guest: false };
  assert.deepEqual(lost, [
    { ...ofPage, address: `${site.origin}/page` },
    { ...ofPage, address: `${site.origin}/unfinished` },
    { type: 'graphics', reason: 'crashed', exitCode: 11 },
  ]);
});

test('reports errors in a page with their source', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t, (path, response) => {
    if (path === '/missing.js') response.writeHead(404).end();
    return path === '/missing.js';
  });
  const errors: ConsoleError[] = [];
  page.onConsoleError((error) => void errors.push(error));
  await page.load(site.origin);
  await user.evaluate(`console.log('fine');
    console.error('logged', 1);
    setTimeout(() => { throw new Error('thrown'); });
    Promise.reject(new Error('rejected'));
    document.head.append(Object.assign(document.createElement('script'), { src: '/missing.js' }));`);
  const reported = () => errors.filter(({ source }) => !source.endsWith('favicon.ico'));
  await eventually(() => reported().length === 4);
  const source = page.address;
  const notFound = 'the server responded with a status of 404 (Not Found)';
  // They are reported in any order.
  const sorted = reported().toSorted((one, other) => (one.text < other.text ? -1 : 1));
  assert.deepEqual(sorted, [
    { text: `Failed to load resource: ${notFound}`, source: `${source}missing.js` },
    { text: 'Uncaught (in promise) Error: rejected', source },
    { text: 'Uncaught Error: thrown', source },
    { text: 'logged 1', source },
  ]);
});

test('keeps a window that the browser tries to reload', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t);
  await window.page.load(site.origin);
  window.show();
  let closeRequests = 0;
  window.onClose(() => void closeRequests++);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  await outer.evaluate('globalThis.same = true');
  for (let turn = 0; turn < 3; turn += 1) {
    await outer.send('Page.reload', {});
    assert.equal(await outer.evaluate('same'), true);
  }
  assert.deepEqual([closeRequests, window.destroyed], [0, false]);
});

test('keeps the zoom when another page loads', async (t) => {
  const { page } = browser.openFor(t);
  const site = await siteOf(t);
  await page.load(site.origin);
  page.setZoomLevel(2);
  await page.load(`${site.origin}/next`);
  assert.equal(page.zoomLevel, 2);
  assert.equal(Number(await user.evaluate('devicePixelRatio')).toFixed(2), '1.44');
});

test('undoes a zoom of the whole window by two fingers', async (t) => {
  const window = browser.openFor(t);
  await window.page.load((await siteOf(t)).origin);
  window.show();
  await eventually(() => window.focused);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  await outer.evaluate(`scales = [];
    visualViewport.addEventListener('resize', () => scales.push(visualViewport.scale)); 0`);
  const touch = (type: string, distance?: number) => {
    const fingers = distance === undefined ? [] : [300 - distance, 300 + distance];
    const touchPoints = fingers.map((x, id) => ({ x, y: 300, id }));
    return outer.send('Input.dispatchTouchEvent', { type, touchPoints });
  };
  await touch('touchStart', 20);
  for (let distance = 30; distance < 200; distance += 10) await touch('touchMove', distance);
  await touch('touchEnd');
  await eventually(async () => (await outer.evaluate('scales.length > 1 && scales.at(-1)')) === 1);
});

test('opens no menu for "select all" in a field that the user has tapped', async (t) => {
  const window = browser.openFor(t);
  const site = await siteOf(t, (_path, response) => {
    response.end('<input value="text" style="position: fixed; inset: 0">');
    return true;
  });
  await window.page.load(site.origin);
  window.show();
  await eventually(() => window.focused);
  const page = await openPage(browser.profileDirectory, 'webview');
  t.after(page.close);
  await page.evaluate(`taps = 0; onpointerup = () => taps++;
    menus = []; oncontextmenu = ({ button }) => menus.push(button); 0`);
  const requests: ContextMenuRequest[] = [];
  window.onContextMenu((request) => void requests.push(request));
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  const touchPoints = [{ x: 300, y: 300 }];
  await eventually(async () => {
    // The page may not receive touches yet.
    await outer.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
    await outer.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    return Number(await page.evaluate('taps')) > 0;
  });
  const key = { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2 };
  await eventually(async () => (await page.evaluate('document.hasFocus()')) === true);
  await page.send('Input.dispatchKeyEvent', {
    ...key,
    type: 'rawKeyDown',
    commands: ['selectAll'],
  });
  await page.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
  await eventually(async () => (await page.evaluate('menus.length')) === 1);
  assert.equal(requests.length, 0);
});

test('zooms only the page with Ctrl and the mouse wheel', async (t) => {
  const window = browser.openFor(t);
  const { page } = window;
  const site = await siteOf(t);
  await page.load(site.origin);
  window.show();
  let reported = 0;
  page.onZoomChanged(() => {
    reported += 1;
  });
  const connection = await openPage(browser.profileDirectory, 'webview');
  t.after(connection.close);
  await eventually(async () => (await connection.evaluate('document.hasFocus()')) === true);
  const control = { key: 'Control', code: 'ControlLeft', windowsVirtualKeyCode: 17 };
  await connection.evaluate(`isHeld = false;
    onkeydown = () => (isHeld = true);
    onkeyup = () => (isHeld = false);`);
  await eventually(async () => {
    const down = { ...control, type: 'rawKeyDown', modifiers: 2 };
    await connection.send('Input.dispatchKeyEvent', down);
    // The browser respects a new listener only after it has drawn the page.
    await connection.evaluate(
      'new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 50)))',
    );
    if ((await connection.evaluate('isHeld')) === true) return true;
    // While the window appears, the page only receives a short press.
    await connection.send('Input.dispatchKeyEvent', { ...control, type: 'keyUp' });
    return false;
  });
  // A page cannot zoom by an event that it creates.
  const created = `new WheelEvent('wheel', { ctrlKey: true, deltaY: -120, cancelable: true })`;
  assert.equal(await connection.evaluate(`dispatchEvent(${created})`), true);
  const wheel = { type: 'mouseWheel', x: 300, y: 300, deltaX: 0, modifiers: 2 };
  for (const deltaY of [-120, -120, 120]) {
    await connection.send('Input.dispatchMouseEvent', { ...wheel, deltaY });
  }
  await connection.send('Input.dispatchKeyEvent', { ...control, type: 'keyUp' });
  await eventually(() => reported === 3);
  assert.equal(page.zoomLevel, 0.5);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  assert.equal(await outer.evaluate('devicePixelRatio'), 1);

  // Simulates the browser's own zoom of the window and its views.
  const view = `document.querySelector('controlledframe')`;
  await outer.evaluate(`${view}.setZoom(3)`);
  const sizes = `['.drag-strip', '.view'].map((part) =>
    Math.round(document.querySelector(part).getBoundingClientRect().height * devicePixelRatio))`;
  const before = await outer.evaluate(sizes);
  const [width, height] = Object(await outer.evaluate('[2 * innerWidth, 2 * innerHeight]'));
  const zoomed = { width, height, deviceScaleFactor: 0.5, mobile: false };
  await outer.send('Emulation.setDeviceMetricsOverride', zoomed);
  await eventually(async () => (await outer.evaluate('innerWidth')) === width);
  await eventually(async () => isDeepStrictEqual(await outer.evaluate(sizes), before));
  const zoom = async () => Number(await outer.evaluate(`${view}.getZoom()`)).toFixed(3);
  await eventually(async () => (await zoom()) === page.zoomFactor.toFixed(3));
  await outer.send('Emulation.clearDeviceMetricsOverride', {});
  page.zoom('reset');
  await eventually(async () => (await connection.evaluate('devicePixelRatio')) === 1);
  await eventually(async () => isDeepStrictEqual(await outer.evaluate(sizes), before));

  // Some versions of the browser report the window's new width after the event. That is no zoom.
  const late = `current = Object.getOwnPropertyDescriptor(window, 'outerWidth');
    Object.defineProperty(window, 'outerWidth', { configurable: true, value: innerWidth / 2 });
    dispatchEvent(new Event('resize'));
    Object.defineProperty(window, 'outerWidth', current);`;
  assert.deepEqual(await outer.evaluate(`${late}${sizes}`), before);
});
