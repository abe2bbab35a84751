import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { eventually } from '../../tests/support/until.ts';
import { behindBackdrop } from '../common/backdrop.ts';
import { showAboutOnPage } from '../shell/page-api.ts';
import { isPluginLoadError } from './boot-failure.ts';
import { createBridgeTestPages } from './test-page.ts';

const { user, requests, open } = await createBridgeTestPages();

test('shows both versions in About until it is closed, and a button to check for updates', async (t) => {
  const received: string[] = [];
  requests.handle('updates:check', () => received.push('check'));
  const page = await open(t, '<input autofocus>', ['--zavro-environment=staging']);
  const info = { desktopVersion: '0.1.986', harnessVersion: '0.2.2-rc.1', locale: 'zh' } as const;

  page.push(showAboutOnPage, info);
  await user.sees('关于 Orvane AI Staging');
  await user.sees('内置 Harness 版本：0.2.2-rc.1');
  page.push(showAboutOnPage, { ...info, locale: 'en' });
  await user.sees('Orvane AI Staging version: 0.1.986');
  await user.presses('Escape');
  await user.types('back');
  assert.equal(await user.evaluate('document.querySelector("input").value'), 'back');

  page.push(showAboutOnPage, { ...info, locale: 'en' });
  await user.clicks('Check for updates');
  await eventually(() => received.length === 1);
  assert.ok(!(await user.text()).includes('0.1.986'));
});

/** Opens a page that fails. Returns the reports that the app gets. */
async function openFailingPage(t: TestContext, html: string) {
  const reports: string[] = [];
  requests.handle('harness:boot-failure', (_sender, [text]) => reports.push(String(text)));
  await open(t, html);
  return reports;
}

test('reports several plugin failures together, and only once', async (t) => {
  const reports = await openFailingPage(
    t,
    `<div data-ravk-sidebar-root></div><script>
      const fail = (message, index) => Promise.reject(index === 1 ? { message } : new Error(message));
      const fails = ['failed to import   LOADER entry', 'Failed to import\\nloader entry "notes"', 'failed to import   LOADER entry'];
      fails.forEach((text, index) => setTimeout(() => { globalThis.last = Date.now(); fail(text, index); }, index * 300));
      setTimeout(() => fail('failed to import loader entry, again'), 1500);
    </script>`,
  );
  await eventually(() => reports.length > 0);
  const quiet = Date.now() - Number(await user.evaluate('last'));
  assert.ok(quiet >= 400, `${quiet} ms`);
  await user.evaluate('new Promise((resolve) => setTimeout(resolve, 1500))');
  assert.deepEqual(reports, [
    'failed to import   LOADER entry\nFailed to import\nloader entry "notes"',
  ]);
});

test('reports the failure text of the page until the page has started', async (t) => {
  const boot = '<pre data-ravk-boot>Failed to load plugins\n\n   team-calendar  </pre>';
  const reports = await openFailingPage(t, boot);
  await eventually(() => reports.length > 0);
  assert.deepEqual(reports, ['Failed to load plugins\nteam-calendar']);

  const later = await openFailingPage(t, '<div data-ravk-sidebar-root></div>');
  await user.evaluate(`document.body.append('begun'), new Promise(requestAnimationFrame)`);
  await user.evaluate(`document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(boot)})`);
  await user.evaluate('new Promise((resolve) => setTimeout(resolve, 600))');
  assert.deepEqual(later, []);
});

test('recognizes errors of plugins that did not load', () => {
  const cases: readonly (readonly [error: unknown, counts: boolean])[] = [
    ['client-modules: bundle\n script notes.js failedtoload', true],
    ['client-modules: bundle script notes.js\nfailed to load', false],
    [new Error('client-modules: "notes" missed the module table'), true],
    [{ reason: { message: 'Failed to Import Loader Entry' } }, true],
    [{ reason: new Error('Failed to import loader entry') }, true],
    [{ message: 'other', reason: 'failed to import loader entry' }, false],
    [undefined, false],
  ];
  for (const [error, counts] of cases) assert.equal(isPluginLoadError(error), counts);
});

/**
 * Returns the positions of marked elements of the agent's page, and of the strip that moves the
 * window.
 */
const LAYOUT = `(() => {
  const box = (selector) => document.querySelector(selector).getBoundingClientRect();
  const strip = box('#ravk-desktop-windows-drag-region');
  const corner = box('[data-conversation-header-corner]');
  const panel = box('[data-side=rightbar]');
  return [
    'strip', strip.left, innerWidth - strip.right, strip.height,
    'seat', box('[data-shell-leading]').left, box('[data-shell-leading]').top,
    'header', box('header').height, getComputedStyle(document.querySelector('header')).paddingRight,
    'corner', corner.top, innerWidth - corner.right,
    'page', box('#settings').top,
    'panel', panel.top, innerHeight - panel.bottom,
  ].join(' ');
})()`;

test("leaves room for the caption buttons on Windows, and gives them the page's theme", async (t) => {
  const received: string[] = [];
  const receives = (...expected: readonly string[]) =>
    eventually(() => received.splice(0).join() === expected.join());
  requests.handle('desktop-titlebar:set-theme', (_sender, theme) => received.push(theme.join(' ')));
  requests.handle('desktop-titlebar:close-menu', () => received.push('close menu'));
  await open(
    t,
    `<style>
      body { margin: 0; background: rgb(248 248 246); }
      .frame > * { position: absolute; top: 0; width: 100%; }
    </style>
    <div class="frame" data-sidebar-collapsed>
      <div data-shell-leading></div>
      <div><div><main data-slot="main"><section data-slot="main.conversation"><header>
        <h1 data-conversation-header-leading>Title</h1><div data-conversation-header-corner>+</div>
      </header></section></main></div></div>
      <div><main data-slot="main"><section id="settings">Settings</section></main></div>
      <div data-side="rightbar"></div>
    </div>
    <dialog>Really?</dialog><dialog id="preview"></dialog>`,
    ['--ravk-desktop-windows-titlebar'],
  );
  assert.equal(
    await user.evaluate(LAYOUT),
    'strip 80 184 36 seat 12 4 header 76 192px corner 38 20 page 36 panel 36 0',
  );
  await receives('false #f8f8f6');
  await user.evaluate('document.getElementById("preview").showModal()');
  await receives(`false ${behindBackdrop('#f8f8f6')}`);
  await user.evaluate('document.getElementById("preview").remove()');
  await receives('false #f8f8f6');
  await user.evaluate('document.body.dataset.kvDarkTheme = ""');
  await receives('true #f8f8f6');
  await user.evaluate(
    'delete document.body.dataset.kvDarkTheme, document.body.style.background = "none"',
  );
  await receives('false ');

  const stripIsThere = () =>
    user.evaluate(`document.getElementById('ravk-desktop-windows-drag-region').checkVisibility()`);
  await user.evaluate('document.querySelector("dialog").showModal()');
  await eventually(async () => !(await stripIsThere()));
  await user.evaluate('document.querySelector("dialog").style.opacity = 0');
  await eventually(async () => Boolean(await stripIsThere()));

  const sidebarIs = (width: string) =>
    eventually(
      async () =>
        (await user.evaluate(
          `document.documentElement.style.getPropertyValue('--ravk-desktop-windows-sidebar-width')`,
        )) === width,
    );
  await sidebarIs('0px');
  await user.evaluate(
    `document.querySelector('.frame').innerHTML = '<div style="width: 264px"><nav data-ravk-sidebar-root>'`,
  );
  await sidebarIs('264px');
  await user.evaluate(`document.querySelector('.frame').remove()`);
  await sidebarIs('0px');

  await user.evaluate(
    `document.querySelector('dialog').close(), document.body.append(Object.assign(document.createElement('button'), { textContent: 'Press' }))`,
  );
  await user.clicks('Press');
  await receives('close menu');
});
