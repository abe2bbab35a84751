import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { openPage } from '../../../peers/simulated-user/page-connection.ts';
import { createSimulatedUser } from '../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const browser = createTestBrowser({ presentedSystem: 'linux' });
const user = createSimulatedUser(browser.profileDirectory);
before(() => browser.host.start());
after(() => browser.end());

test('runs editing commands in the focused field, and scripts in the page', async (t) => {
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

  // A page that hangs must not keep the keyboard, which menus and the agent need.
  await page.evaluate('setTimeout(() => { for (;;); }), 0');
  await page.edit('copy');
});

test('reloads every kind of page', async (t) => {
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

test('opens and closes the developer tools', async (t) => {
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

test('restores a maximized window after full screen', async (t) => {
  const window = browser.openFor(t);
  window.show();
  window.maximize();
  await eventually(() => window.maximized);
  window.setFullScreen(true);
  await eventually(() => window.fullScreen);
  window.setFullScreen(false);
  await eventually(() => !window.fullScreen && window.maximized);
});

test('opens menus by button, key and right click, and runs the chosen item', async (t) => {
  const ran: string[] = [];
  const run = (name: string) => () => void ran.push(name);
  browser.host.setApplicationMenu([
    {
      label: 'Agent',
      items: [
        {
          label: 'Restart',
          key: { key: 'R', modifiers: ['primary', 'shift'] },
          run: run('restart'),
        },
        // Only macOS supports this command.
        { standard: 'hideOthers' },
      ],
    },
  ]);
  const window = browser.openFor(t, { shortcuts: { u: run('shortcut') } });
  const site = await openSite((path, response) => {
    if (path !== '/page') return false;
    response.end(
      `<button>Text</button><script>keys = []; onkeydown = (event) =>
        setTimeout(() => keys.push(event.key + (event.defaultPrevented ? ' blocked' : '')))</script>`,
    );
    return true;
  });
  t.after(site.close);
  await window.page.load(`${site.origin}/page`);
  window.show();

  await user.opensMenu();
  await user.sees('Agent\nRestart\nCtrl+Shift+R');
  assert.doesNotMatch(await user.text(), /Hide/);
  await user.clicks('Restart');
  await eventually(() => ran.join() === 'restart');

  window.onContextMenu(({ editable, popUp }) =>
    popUp([{ label: `Editable: ${editable}`, run: run('context') }]),
  );
  await user.rightClicks('Text');
  await user.clicks('Editable: false');
  await eventually(() => ran.length === 2);

  /** The focus returns a moment after a menu has closed. */
  const untilFocused = () =>
    eventually(async () => (await user.evaluate('document.hasFocus()')) === true);
  await untilFocused();
  await user.presses('F10');
  await user.sees('Restart');
  await user.presses('Escape');
  await user.sees('Text');
  await untilFocused();
  // The browser opens the context menu by this key.
  await user.presses('F10', 'shift');
  await user.presses('u', 'control');
  await user.presses('R', 'control', 'shift');
  await eventually(() => ran.join() === 'restart,context,shortcut,restart');
  assert.deepEqual(await user.evaluate('keys'), ['F10 blocked', 'F10', 'R blocked']);
});

test('gives screen readers a name for each dialog and each part of a menu', async (t) => {
  browser.host.setApplicationMenu([{ label: 'Agent', items: [{ label: 'Restart', run() {} }] }]);
  const window = browser.openFor(t);
  const site = await openSite();
  t.after(site.close);
  await window.page.load(site.origin);
  window.show();
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  const described = async (root: string) => {
    const { nodes } = await outer.send('Accessibility.getFullAXTree', {});
    const all = Array.isArray(nodes) ? nodes : [];
    const start = all.findIndex(({ role }) => role.value === root);
    return all
      .slice(start)
      .filter(({ ignored, name }) => !ignored && name?.value)
      .map(({ role, name }) => `${role.value}: ${name.value}`);
  };

  await user.opensMenu();
  await user.sees('Restart');
  const menu = (await described('menu')).filter((part) => !part.startsWith('StaticText'));
  assert.deepEqual(menu.slice(0, 3), [
    'menu: Application menu',
    'group: Agent',
    'menuitem: Restart',
  ]);
  assert.doesNotMatch(menu.join(), /heading/);
  await user.presses('Escape');

  void user
    .at(site.origin)
    .evaluate('alert("Saved")')
    .catch(() => {});
  await eventually(async () => (await described('alertdialog'))[0] === 'alertdialog: Saved');
  assert.notEqual(await outer.evaluate('document.documentElement.lang'), '');
  await user.presses('Enter');
});
