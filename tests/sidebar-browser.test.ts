import assert from 'node:assert/strict';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { serve } from '../peers/common/listen.ts';
import { openPage } from '../peers/person/page-connection.ts';
import { startWebSites } from '../peers/web-sites/main.ts';
import { until } from './support/until.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('a person browses beside the agent, with logins of their own', async (t) => {
  const sites = await startWebSites();
  t.after(sites.stop);
  const work = await startWork(t, {
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(sites.browserArguments),
  });
  const { person, directory, launch, approveSignIn, start, quit } = work;
  const partitions = () => readdirSync(join(directory, 'Partitions')).sort();
  const go = async (address: string) => {
    await person.clicks('输入网址');
    await person.types(address);
    await person.presses('Enter');
  };

  await t.test('what a page opens in a new window comes as a tab', async () => {
    await person.clicks('打开浏览器');
    await go('http://shop.test/windows');
    await person.at('/windows').clicks('In a new tab');
    await person.at('/form').sees('Say hello');
    await person.sees('Say hello');
    await person.clicks('New windows');
  });

  await t.test('whatever the page shows over it stays in front, and can be clicked', async () => {
    const window = await openPage(join(directory, 'browser'), 'app');
    const { x, y } = Object(
      await person.evaluate(`(() => {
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
    for (const place of [menu, clearLayer]) {
      await isHit('in');
      await person.evaluate(`document.body.insertAdjacentHTML('beforeend',
        '<menu style="position: fixed; margin: 0; ${place}"></menu>')`);
      await isHit('page');
      await person.evaluate(`document.querySelector('menu').remove()`);
    }
    await isHit('in');
    // As the app's own cards and dialogs are there.
    await person.evaluate(`{
      const host = document.body.appendChild(document.createElement('section'));
      const card = '<div style="position: fixed; ${menu}"></div>';
      host.attachShadow({ mode: 'closed' }).innerHTML = card;
    }`);
    await isHit('page');
    await person.evaluate(`document.querySelector('body > section').remove()`);
    await isHit('in');
    await person.evaluate(`document.querySelector('#export-dialog').showModal()`);
    await isHit('page');
    await person.evaluate(`document.querySelector('#export-dialog').close()`);
    await isHit('in');
    // Nothing may be seen of it either, where the app itself asks something.
    await person.presses('u', 'control');
    await until('the web page to give way to the dialog', () =>
      window.evaluate(`(() => {
        const { offsetTop } = document.querySelector('[data-layer=page]');
        const view = document.querySelector('[data-layer=in]');
        view?.style.setProperty('pointer-events', 'auto');
        return !view?.contains(document.elementFromPoint(${x}, ${y} + offsetTop));
      })()`),
    );
    await person.presses('Escape');
    await isHit('in');
    window.close();
  });

  await t.test('the servers of the app are closed to it, others here are not', async () => {
    const own = await serve(t, (_request, response) => {
      response.setHeader('content-type', 'text/html');
      response.end('<title>My own site</title>');
    });
    await go(own.origin);
    await person.sees('My own site');
    const { RAVK_GATEWAY_BROKER_PORT: port } = launch().environment;
    await go(`http://localhost:${port}/v1/models`);
    await person.sees('这个网址不能在这里打开');
    await person.sees('My own site');
  });

  await t.test('logins last over a restart, and go with the person', async () => {
    await go('http://shop.test/sign-in');
    const site = person.at('shop.test/sign-in');
    await site.clicks('Name');
    await site.types('Mei');
    await site.clicks('Sign in');
    const account = person.at('/account');
    await account.sees('Signed in as Mei');
    // Their click ends with the answer.
    const deleted = account.clicks('Delete');
    await person.sees('shop.test 显示\n\nDelete the account?');
    await person.clicks('确定');
    await deleted;
    await account.sees('Deleted');
    await person.clicks('问点什么，或交代一件事');
    await person.types('http://shop.test/account?agent 上有什么？');
    await person.presses('Enter');
    await person.at('?agent').sees('Signed in as Mei');
    mkdirSync(join(directory, 'Partitions', 'other'));
    const [, ofMei] = partitions();

    await quit();
    start();
    await person.sees(AT_WORK);
    await person.clicks('打开浏览器');
    await go('http://shop.test/account');
    await person.at('/account').sees('Signed in as Mei');

    await person.clicks('退出登录');
    await person.sees('确定退出登录？');
    await person.clicks('退出登录');
    await person.sees('欢迎使用');
    assert.deepEqual(partitions(), ['other']);
    await person.clicks('登录');
    await approveSignIn('jonas');
    await person.sees('Jonas Berg');
    await person.clicks('打开浏览器');
    await go('http://shop.test/account');
    await person.at('/account').sees('Nobody is signed in');
    assert.equal(partitions().length, 2);
    assert.ok(ofMei && !partitions().includes(ofMei));
  });
});
