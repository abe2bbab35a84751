import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openPage } from '../peers/simulated-user/page-connection.ts';
import { startWebSites } from '../peers/web-sites/main.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('keeps conversations with the agent apart and complete', async (t) => {
  const sites = await startWebSites();
  t.after(sites.stop);
  const app = await startSignedInApp(t, {
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(sites.browserArguments),
  });
  const { user, gateway, appServer } = app;
  const typeQuestion = async (text: string) => {
    await user.clicks('问点什么，或交代一件事');
    await user.types(text);
  };
  const seesDraft = (text: string) =>
    eventually(async () => {
      const draft = await user.evaluate(`document.querySelector('#composer textarea')?.value`);
      return draft === text;
    });
  /** Selects the draft, which appears only a moment after its conversation has opened. */
  const replaceDraft = async (draft: string) => {
    await seesDraft(draft);
    await user.evaluate(`document.querySelector('#composer textarea').select()`);
  };
  /** Until then, the page takes no further question. */
  const untilAnswered = () =>
    eventually(async () => {
      const isAnswering = `document.querySelector('article[aria-busy]') !== null`;
      return !(await user.evaluate(isAnswering));
    });

  await t.test('opens a web page in every conversation, however many there were', async () => {
    for (const name of ['one', 'two', 'three', 'four']) {
      await user.clicks('新对话');
      await typeQuestion(`http://${name}.test/form`);
      await user.presses('Enter');
      await user.at(`${name}.test`).sees('Say hello');
      await user.sees('“Say hello” is open now.');
    }
    await untilAnswered();
    // Also after the user has closed the page that the conversation had before.
    await user.evaluate(`document.querySelector('#browser li[aria-current] .icon').click()`);
    await typeQuestion('http://five.test/form');
    await user.presses('Enter');
    await user.at('five.test').sees('Say hello');
  });

  await t.test('keeps a draft in its conversation, also after a reload', async () => {
    await user.clicks('新对话');
    await typeQuestion('for a new one');
    await user.clicks('http://four.test/form');
    await seesDraft('');
    await typeQuestion('for the fourth');
    await user.clicks('新对话');
    await seesDraft('for a new one');
    await user.clicks('http://four.test/form');
    await user.evaluate('void location.reload()');
    await seesDraft('for the fourth');
  });

  await t.test('puts the cursor into the message box after each click for it', async () => {
    const isAgentPage = (address: string) => address.includes('#/');
    const page = await openPage(join(app.directory, 'browser'), 'webview', isAgentPage);
    t.after(page.close);
    await user.clicks('新对话');
    await replaceDraft('for a new one');
    await user.types('One');
    // Below the text, between the edge and the buttons.
    const corner = await user.evaluate(`(() => {
      document.activeElement.blur();
      const { left, bottom } = document.querySelector('#composer').getBoundingClientRect();
      return { x: left + 40, y: bottom - 20 };
    })()`);
    for (const type of ['mousePressed', 'mouseReleased']) {
      await page.send('Input.dispatchMouseEvent', {
        ...Object(corner),
        type,
        button: 'left',
        clickCount: 1,
      });
    }
    await user.types(' two');
    await user.evaluate('document.activeElement.blur()');
    await user.clicks('新对话');
    await user.types(' three');
    await seesDraft('One two three');
  });

  await t.test('stops a reply with Escape, and keeps the text so far', async () => {
    gateway.play('slow');
    await user.clicks('新对话');
    await replaceDraft('One two three');
    await user.types('给我讲个故事');
    await user.presses('Enter');
    await user.sees('从前');
    await user.evaluate('document.activeElement.blur()');
    await user.presses('Escape');
    await untilAnswered();
    assert.doesNotMatch(await user.text(), /再问一次|回家的路/);
  });

  await t.test('says that a reply was lost because the app quit', async () => {
    await user.clicks('新对话');
    await typeQuestion('再讲一个故事');
    await user.presses('Enter');
    await user.sees('从前');
    await app.quit();
    gateway.play('slow', 0);
    app.start();
    await user.clicks('再讲一个故事');
    await user.sees('应用关闭时，这个回答还没有完成');
    await user.clicks('再问一次');
    await user.sees('船也总能找到回家的路');
  });

  await t.test('starts a conversation in which an assistant follows its instructions', async () => {
    appServer.assistants
      .workspace('juniper')
      .share({ name: '报价助手', instructions: '先问清数量。' });
    await user.clicks('助手');
    await user.clicks('连接器');
    await user.clicks('刷新');
    await user.clicks('助手');
    await user.clicks('使用');
    await user.sees('报价助手');
    await typeQuestion('要一份报价');
    await user.presses('Enter');
    await user.sees('我收到的说明是：「先问清数量。」');
  });
});
