import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startNotificationCenter } from '../peers/desktop-tools/notification-center.ts';
import { createHarnessControl } from '../peers/harness/control.ts';
import { AUTOMATION_NOTIFY_PREFIX, QUESTION_NOTIFY_PREFIX } from '../src/harness/wire.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('a person hears of the agent outside of the window, and a click leads them to the session', async (t) => {
  const centre = await startNotificationCenter();
  t.after(centre.stop);
  const app = await startSignedInApp(t, centre.environment);
  const { user } = app;
  const { print } = createHarnessControl(app.launch());
  const ask = (question: object) =>
    print('stdout', QUESTION_NOTIFY_PREFIX + JSON.stringify(question));
  const titles = () => centre.notifications.map(({ title }) => title);

  await t.test('each question once, and each click in its turn', async () => {
    await user.evaluate(`globalThis.opened = [];
      addEventListener('hashchange', () => opened.push(location.hash));`);
    await ask({ sessionId: 'first', requestId: 'one' });
    await ask({ sessionId: 'first', requestId: 'one' });
    await ask({ sessionId: 'second', kind: 'approval' });
    await eventually(() => centre.notifications.length === 2);
    assert.deepEqual(titles(), ['需要你回答', '需要你确认']);
    for (const notification of centre.notifications) notification.click();
    await eventually(async () => (await user.evaluate('opened.length')) === 2);
    assert.deepEqual(await user.evaluate('opened'), ['#/session/first', '#/session/second']);
    assert.equal(await user.evaluate('ravkQuestionNotifications.takePendingSession()'), null);
  });

  await t.test('a reply only when they look elsewhere', async () => {
    await ask({ sessionId: 'first', kind: 'completed' });
    const run = { outcome: 'failed', title: '日报', sessionId: 'session-task-1' };
    await print('stdout', AUTOMATION_NOTIFY_PREFIX + JSON.stringify(run));
    await eventually(() => centre.notifications.length === 3);
    assert.equal(centre.notifications[2]?.body, '「日报」运行失败，点击查看。');
    centre.notifications[2]?.click();
    await eventually(
      async () => (await user.evaluate('location.hash')) === '#/session/session-task-1',
    );

    await user.arrangesWindow({ windowState: 'minimized' });
    // The app hears of it a moment later.
    await eventually(async () => {
      await ask({ sessionId: 'first', kind: 'completed' });
      return centre.notifications.length > 3;
    });
    assert.equal(titles()[3], '回复已完成');
  });

  await t.test('none stays on the screen after a quit', async () => {
    assert.equal(centre.notifications.at(-1)?.visible, true);
    await app.quit();
    assert.deepEqual(
      centre.notifications.filter(({ visible }) => visible),
      [],
    );
  });
});
