import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APP } from '../peers/feishu/app.ts';
import { startFeishu } from '../peers/feishu/main.ts';
import { until } from './support/until.ts';
import { startWork } from './support/work.ts';

test('the agent answers its person’s colleagues in Feishu', async (t) => {
  const feishu = await startFeishu();
  t.after(feishu.stop);
  const { person, appServer } = await startWork(t, {
    ...feishu.environment,
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(feishu.browserArguments),
  });

  await t.test('a colleague writes to the bot and reads its answer', async () => {
    await person.clicks('设置');
    await person.clicks('App ID');
    await person.types(APP.id);
    await person.clicks('App Secret');
    await person.types(APP.secret);
    await person.clicks('连接机器人');
    await person.sees('机器人已连接');
    const text = new URLSearchParams({ text: '12 × 7' });
    await fetch(`${feishu.origin}/chat`, { method: 'POST', body: text });
    const answer = await until('the answer', () => feishu.messages[1]);
    assert.match(answer.text, /\b84\b/);
    const event = await until('the audit', () => appServer.imAudit.events[0]);
    assert.deepEqual([event.bot_app_id, event.action], [APP.id, 'message']);
  });
});
