import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openPage } from '../peers/simulated-user/page-connection.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

const HAS_FOCUS = 'document.hasFocus()';
const IS_CLOSED = `document.querySelector('[role=menu]').hidden`;

test('shows the application menu in the window on Windows', async (t) => {
  const app = await startSignedInApp(t, { ORVANE_PRESENTED_SYSTEM: 'win32' });
  const { user } = app;
  const menu = user.at('windows-menu');
  const untilMenuSize = (width: number, height: number) =>
    eventually(async () => {
      const size = await menu.evaluate('innerWidth + " × " + innerHeight');
      return size === `${width} × ${height}`;
    });
  const untilMenu = (condition: string) =>
    eventually(async () => (await menu.evaluate(condition)) === true);
  const openMenuPage = () =>
    openPage(join(app.directory, 'browser'), 'webview', (address) =>
      address.includes('windows-menu'),
    );
  // The window has a border around its page.
  const [edge] = Object(await user.evaluate('[outerWidth - innerWidth]'));
  await user.arrangesWindow({ width: 1000 + edge, height: 700 + edge });

  await t.test('covers the page only while the menu is open', async () => {
    await menu.clicks('打开应用菜单');
    await untilMenuSize(304, 700);
    await untilMenu(HAS_FOCUS);
    await user.arrangesWindow({ windowState: 'minimized' });
    // A minimized window keeps its layout until it is restored.
    await untilMenu(IS_CLOSED);
    await user.arrangesWindow({ windowState: 'normal' });
    await untilMenuSize(44, 36);
  });

  await t.test('stays open while the user zooms', async () => {
    await menu.clicks('打开应用菜单');
    const page = await openMenuPage();
    const control = { key: 'Control', windowsVirtualKeyCode: 17 };
    await page.send('Input.dispatchKeyEvent', { ...control, type: 'rawKeyDown', modifiers: 2 });
    // The browser respects a new listener only after it has drawn the page.
    await page.evaluate(
      'new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 50)))',
    );
    const wheel = { type: 'mouseWheel', x: 100, y: 200, deltaX: 0, deltaY: -120, modifiers: 2 };
    await page.send('Input.dispatchMouseEvent', wheel);
    await page.send('Input.dispatchKeyEvent', { ...control, type: 'keyUp' });
    page.close();
    await menu.clicks('Zoom in');
    await menu.sees('110%');
    await untilMenuSize(304, 700);
    const state = join(app.directory, 'window-state.json');
    await eventually(() => JSON.parse(readFileSync(state, 'utf8')).zoomLevel === 0.5);
    await menu.clicks('Reset zoom');
    await menu.sees('100%');
  });

  await t.test('moves to the first and last item with Home and End', async () => {
    const hasFocus = (label: string) => `document.activeElement.ariaLabel === '${label}'`;
    await menu.presses('End');
    await untilMenu(hasFocus('退出'));
    await menu.presses('Home');
    await untilMenu(hasFocus('重启智能体'));
  });

  await t.test('returns the focus to the page after a dialog that it has opened', async () => {
    await menu.clicks('关于 Orvane AI Dev');
    await user.sees('Harness 随 Orvane AI Dev 更新。');
    await user.presses('Escape');
    await eventually(async () => !(await user.text()).includes('Harness'));
    await untilMenuSize(44, 36);
    assert.equal(await user.evaluate('document.hasFocus()'), true);
  });

  await t.test('changes its language with the page', async () => {
    await user.clicks('设置');
    await user.clicks('English');
    await menu.clicks('Open application menu');
    await untilMenuSize(304, 700);
    await menu.presses('Escape');
    await user.clicks('中文');
    await menu.clicks('打开应用菜单');
    await menu.presses('Escape');
  });

  await t.test('is restored after each crash', async () => {
    for (const count of [1, 2]) {
      const page = await openMenuPage();
      await page.send('Page.crash', {}).catch(() => {});
      page.close();
      const crashes = () => app.log().split('windows menu view render-process-gone').length - 1;
      await eventually(() => crashes() === count);
      // The page appears a moment before it can be used.
      await eventually(async () => (await menu.evaluate('document.readyState')) === 'complete');
    }
    await menu.clicks('打开应用菜单');
    await untilMenuSize(304, 700);
  });
});
