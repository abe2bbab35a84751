import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { openPage } from '../../../peers/simulated-user/page-connection.ts';
import { createSimulatedUser } from '../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { pagePush } from '../../common/page-channel.ts';
import type { Download } from '../platform.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const browser = createTestBrowser();
const { host, profileDirectory } = browser;
const user = createSimulatedUser(profileDirectory);
before(() => host.start());
after(() => browser.end());

test('sends bytes in both directions, and rejects too many from a page', async (t) => {
  const { page } = browser.openFor(t);
  const site = await openSite();
  t.after(site.close);
  host.pageRequests.handle('ends', (_sender, [bytes]) => {
    assert.ok(bytes instanceof Uint8Array);
    return { length: bytes.length, ends: Buffer.from([bytes[0] ?? 0, bytes.at(-1) ?? 0]) };
  });
  await page.load(site.origin);
  const send = (length: number) =>
    user.evaluate(`app.request('ends', [new Uint8Array(${length}).fill(7).fill(1, 0, 1)])
      .then(({ length, ends }) => [length, ends.constructor.name, ...ends].join(), String)`);
  assert.equal(await send(3), '3,Uint8Array,1,7');
  assert.equal(await send(8 * 1024 * 1024), '8388608,Uint8Array,1,7');
  assert.equal(await send(16 * 1024 * 1024), 'Error: Too much at once.');
});

test('sends a large response without delaying others, once, and before later pushes', async (t) => {
  const { page } = browser.openFor(t);
  const site = await openSite((_path, response) => {
    response.setHeader('content-security-policy', "connect-src 'self'");
    response.end('<base href="http://127.0.0.1:9/">');
    return true;
  });
  t.after(site.close);
  const large = Buffer.alloc(50 * 1024 * 1024, 7);
  host.pageRequests.handle('large', (sender) => {
    setImmediate(() => sender.push(pagePush<[string]>('news'), 'of it'));
    return { preview: large, names: Array.from({ length: 20_000 }, (_, index) => [`${index} 号`]) };
  });
  host.pageRequests.handle('small', () => 'small');
  host.pageRequests.handle('odd', () => ({ long: 'x'.repeat(1_000_000), odd: 1n }));
  await page.load(site.origin);
  const order = await user.evaluate(`
    const order = [];
    app.subscribe('news', (text) => order.push('news ' + text));
    Promise.all([
      app.request('large', []).then(({ preview, names }) =>
        order.push([preview.constructor.name, preview.length, preview.at(-1), names.length, names[19999]].join())),
      app.request('small', []).then((text) => order.push(text)),
    ]).then(() => new Promise((resolve) => setTimeout(resolve))).then(() => order)`);
  assert.deepEqual(order, ['small', 'Uint8Array,52428800,7,20000,19999 号', 'news of it']);
  assert.match(
    String(await user.evaluate(`app.request('odd', []).catch(String)`)),
    /did not arrive/,
  );
});

test('lets a page read a temporary URL until the page is gone', async (t) => {
  const { page } = browser.openFor(t);
  const site = await openSite((_path, response) => {
    response.setHeader('content-security-policy', "connect-src 'self'");
    return false;
  });
  t.after(site.close);
  const path = join(profileDirectory, 'lent.txt');
  writeFileSync(path, 'from the disk');
  host.pageRequests.handle('file', (sender, [name]) => sender.createFileUrl(`${path}${name}`));
  await page.load(site.origin);
  const lend = (name: string) => user.evaluate(`app.request('file', ['${name}'])`);
  const read = (address: unknown) =>
    user.evaluate(`fetch('${address}', { cache: 'force-cache' })
      .then((file) => file.ok ? file.text() : 'nothing')`);
  const address = await lend('');
  assert.equal(await read(address), 'from the disk');
  assert.equal(await read(await lend('.missing')), 'nothing');
  await page.load(`${site.origin}/next`);
  assert.equal(await read(address), 'nothing');
  assert.deepEqual(site.requests, ['/', '/next']);
});

test('returns the path of a dropped file', async (t) => {
  const { page } = browser.openFor(t);
  const site = await openSite();
  t.after(site.close);
  const path = join(profileDirectory, 'dropped.txt');
  writeFileSync(path, '');
  await page.load(site.origin);
  await user.evaluate(`ondragover = (event) => event.preventDefault();
    globalThis.dropped = new Promise((resolve) => {
      ondrop = (event) => {
        event.preventDefault();
        resolve(app.pathOf(event.dataTransfer.files[0]));
      };
    }); undefined`);
  const mouse = await openPage(profileDirectory, 'webview');
  t.after(mouse.close);
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await mouse.send('Input.dispatchDragEvent', { type, x: 50, y: 50, data });
  }
  assert.equal(await user.evaluate('dropped'), path);
  assert.equal(await user.evaluate(`app.pathOf(new File(['x'], 'made.txt'))`), '');
  assert.match(String(await user.evaluate('app.pathOf({}).catch(String)')), /Error/);
});

test('saves a download where a listener wants it, and deletes others', async (t) => {
  const window = browser.openFor(t);
  const { page } = window;
  const site = await openSite((path, response) => {
    if (path !== '/report') return false;
    response.setHeader('content-disposition', 'attachment; filename="report.txt"');
    response.end('all well');
    return true;
  });
  t.after(site.close);
  const started: Download[] = [];
  page.onDownload((download) => void started.push(download));
  await page.load(site.origin);
  const click = () => user.evaluate('location.href = "/report"; undefined');
  await click();
  await eventually(() => started.length === 1);
  const path = join(profileDirectory, 'saved.txt');
  await started[0]?.save(path);
  assert.deepEqual(
    [started[0]?.suggestedName, readFileSync(path, 'utf8')],
    ['report.txt', 'all well'],
  );
  await click();
  await eventually(() => started.length === 2);
  started[1]?.cancel();
  await user.evaluate(`document.body.innerHTML = '<iframe src="/report"></iframe>'; undefined`);
  await eventually(() => started.length === 3);
  started[2]?.cancel();

  const filter = { script: 'decideBy(() => undefined)', facts: undefined };
  const guest = await window.openGuest({ partition: 'persist:guests', filter });
  await assert.rejects(guest.load(`${site.origin}/report`), { code: 'ERR_ABORTED' });
  await eventually(() => readdirSync(join(profileDirectory, 'downloads')).length === 0);
  assert.ok(existsSync(path));
});
