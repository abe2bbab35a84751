import assert from 'node:assert/strict';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { serveForTest } from '../peers/common/listen.ts';
import { openPage } from '../peers/simulated-user/page-connection.ts';
import { startWebSites } from '../peers/web-sites/main.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('lets the user browse next to the agent, with separate logins for each user', async (t) => {
  const sites = await startWebSites();
  t.after(sites.stop);
  const work = await startSignedInApp(t, {
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(sites.browserArguments),
  });
  const { user, directory, launch, approveSignIn, start, quit } = work;
  const partitions = () => readdirSync(join(directory, 'Partitions')).sort();
  const go = async (address: string) => {
    await user.clicks('输入网址');
    await user.types(address);
    await user.presses('Enter');
  };

  await t.test('opens new windows of a page as tabs', async () => {
    await user.clicks('打开浏览器');
    await go('shop.test/windows');
    await user.at('/windows').clicks('In a new tab');
    await user.at('/form').sees('Say hello');
    await user.sees('Say hello');
    await user.clicks('New windows');
  });

  await t.test('shows the address of each page, and closes tabs with Ctrl+W', async () => {
    const address = `document.querySelector('#browser input').value`;
    const shows = (text: string) =>
      until(
        `the address field to show ${text}`,
        async () => (await user.evaluate(address)) === text,
      );
    // The field still counts as focused after a click on the web page.
    await user.clicks('输入网址');
    await user.at('/windows').evaluate(`void location.assign('/orders')`);
    await shows('http://shop.test/orders');
    await user.types('half an addr');
    await user.opensMenu();
    await user.presses('Escape');
    await until('the focus to return', () =>
      user.evaluate(`document.hasFocus() && document.activeElement.name === 'address'`),
    );
    await user.types('ess');
    await shows('half an address');
    // The page changes its address after a click into the field, and before the next letter.
    await user.clicks('问点什么，或交代一件事');
    await user.clicks('输入网址');
    await user.presses('End');
    await user.at('/orders').evaluate(`{
      history.pushState(null, '', '/orders?page=2');
      document.title = 'Page 2';
    }`);
    await user.sees('Page 2');
    await user.types('!');
    await shows('half an address!');
    await user.presses('Escape');
    await shows('http://shop.test/orders?page=2');
    await user.presses('w', 'control');
    await shows('http://shop.test/form');
    await user.evaluate('document.activeElement.blur()');
  });

  await t.test('keeps menus and dialogs of the main page above the web page', async () => {
    const window = await openPage(join(directory, 'browser'), 'app');
    const { x, y } = Object(
      await user.evaluate(`(() => {
        const { x, y } = document.querySelector('webview[aria-current]').getBoundingClientRect();
        return { x: x + 200, y: y + 200 };
      })()`),
    );
    const isHit = (layer: 'page' | 'in') =>
      until(`a click there to reach what lies "${layer}"`, async () => {
        const { hit } = Object(
          await window.evaluate(`(() => {
            const { offsetTop } = document.querySelector('[data-layer=page]');
            const hit = document.elementFromPoint(${x}, ${y} + offsetTop);
            return { hit: hit.closest('[data-layer]')?.dataset.layer };
          })()`),
        );
        return hit === layer;
      });
    const menu = `left: ${x - 60}px; top: ${y - 30}px; padding: 40px; background: white`;
    const clearLayer = 'inset: 0';
    for (const style of [menu, clearLayer]) {
      await isHit('in');
      await user.evaluate(`document.body.insertAdjacentHTML('beforeend',
        '<menu style="position: fixed; margin: 0; ${style}"></menu>')`);
      await isHit('page');
      await user.evaluate(`document.querySelector('menu').remove()`);
    }
    await isHit('in');
    // The app's own cards and dialogs are in closed shadow trees.
    await user.evaluate(`{
      const host = document.body.appendChild(document.createElement('section'));
      const card = '<div style="position: fixed; ${menu}"></div>';
      host.attachShadow({ mode: 'closed' }).innerHTML = card;
    }`);
    await isHit('page');
    await user.evaluate(`document.querySelector('body > section').remove()`);
    await isHit('in');
    await user.evaluate(`document.querySelector('#export-dialog').showModal()`);
    await isHit('page');
    await user.evaluate(`document.querySelector('#export-dialog').close()`);
    await isHit('in');
    // The web page must also be invisible behind a dialog of the app.
    await user.presses('u', 'control');
    await until('the web page to give way to the dialog', () =>
      window.evaluate(`(() => {
        const { offsetTop } = document.querySelector('[data-layer=page]');
        const view = document.querySelector('[data-layer=in]');
        view?.style.setProperty('pointer-events', 'auto');
        return !view?.contains(document.elementFromPoint(${x}, ${y} + offsetTop));
      })()`),
    );
    await user.presses('Escape');
    await isHit('in');
    window.close();
  });

  await t.test('opens local servers of the user, but not those of the app', async () => {
    const own = await serveForTest(t, (_request, response) => {
      response.setHeader('content-type', 'text/html');
      response.end('<title>My own site</title>');
    });
    await go(own.origin);
    await user.sees('My own site');
    const { RAVK_GATEWAY_BROKER_PORT: port } = launch().environment;
    await go(`http://localhost:${port}/v1/models`);
    await user.sees('无法打开这个网址');
    await user.sees('My own site');
  });

  await t.test('keeps logins after a restart, and deletes them at the sign-out', async () => {
    await go('http://shop.test/sign-in');
    const site = user.at('shop.test/sign-in');
    await site.clicks('Name');
    await site.types('Mei');
    await site.clicks('Sign in');
    const account = user.at('/account');
    await account.sees('Signed in as Mei');
    // The click only ends when the user has closed the dialog.
    const deleted = account.clicks('Delete');
    await user.sees('shop.test 显示\n\nDelete the account?');
    await user.clicks('确定');
    await deleted;
    await account.sees('Deleted');
    await user.clicks('问点什么，或交代一件事');
    await user.types('http://shop.test/account?agent 上有什么？');
    await user.presses('Enter');
    await user.at('?agent').sees('Signed in as Mei');
    mkdirSync(join(directory, 'Partitions', 'other'));
    const [, ofMei] = partitions();

    await quit();
    start();
    await user.sees(SIGNED_IN_TEXT);
    await user.clicks('打开浏览器');
    await go('http://shop.test/account');
    await user.at('/account').sees('Signed in as Mei');

    await user.clicks('退出登录');
    await user.sees('确定退出登录？');
    await user.clicks('退出登录');
    await user.sees('欢迎使用');
    assert.deepEqual(partitions(), ['other']);
    await user.clicks('登录');
    await approveSignIn('jonas');
    await user.sees('Jonas Berg');
    await user.clicks('打开浏览器');
    await go('http://shop.test/account');
    await user.at('/account').sees('No user is signed in');
    assert.equal(partitions().length, 2);
    assert.ok(ofMei && !partitions().includes(ofMei));
  });
});
