import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const browser = createTestBrowser();
before(() => browser.host.start());
after(() => browser.end());

test('a page edits where the keyboard is, and answers scripts', async (t) => {
  const window = browser.openFor(t);
  const site = await openSite((path, response) => {
    if (path === '/fields') response.end('<textarea id=one>one</textarea><textarea id=two>');
    return path === '/fields';
  });
  t.after(site.close);
  const { page } = window;
  await page.load(`${site.origin}/fields`);
  window.show();
  const texts = () => page.evaluate('[one.value, two.value]');

  await page.evaluate('one.select()');
  await page.edit('cut');
  await page.evaluate('two.focus()');
  await page.edit('paste');
  await page.edit('paste');
  assert.deepEqual(await texts(), ['', 'oneone']);
  await page.edit('undo');
  assert.deepEqual(await texts(), ['', 'one']);
  await page.edit('redo');
  await page.edit('selectAll');
  await page.edit('copy');
  await page.evaluate('one.focus()');
  await page.edit('paste');
  assert.deepEqual(await texts(), ['oneone', 'oneone']);

  assert.equal(await page.evaluate('Promise.resolve(1 + 1)'), 2);
  await assert.rejects(page.evaluate('missing()'), /missing is not defined/);
});

test('a page is loaded once more, whatever it shows', async (t) => {
  const { page } = browser.openFor(t);
  const site = await openSite();
  t.after(site.close);
  const ownPage = pathToFileURL(`${browser.ownPagesDirectory}/splash.html`).href;
  for (const address of [`${site.origin}/page#part`, ownPage]) {
    await page.load(address);
    await page.evaluate('globalThis.before = true');
    page.reload();
    await eventually(async () => (await page.evaluate('globalThis.before')) === undefined);
    assert.equal(page.address, address);
  }
});

test('the tools for developers open and close', async (t) => {
  const { page } = browser.openFor(t);
  const [port] = (await readFile(`${browser.profileDirectory}/DevToolsActivePort`, 'utf8')).split(
    '\n',
  );
  const toolsAreOpen = async () => {
    const targets = await fetch(`http://127.0.0.1:${port}/json`);
    return (await targets.text()).includes('devtools://');
  };
  await page.toggleDevTools();
  await eventually(toolsAreOpen);
  await page.toggleDevTools();
  await eventually(async () => !(await toolsAreOpen()));
});

test('a window fills the screen, and is then as it was before', async (t) => {
  const window = browser.openFor(t);
  window.show();
  window.maximize();
  await eventually(() => window.maximized);
  window.setFullScreen(true);
  await eventually(() => window.fullScreen);
  window.setFullScreen(false);
  await eventually(() => !window.fullScreen && window.maximized);
});
