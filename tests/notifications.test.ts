import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startNotificationCenter } from '../peers/desktop-tools/notification-center.ts';
import { createHarnessControl } from '../peers/harness/control.ts';
import { AUTOMATION_NOTIFY_PREFIX, QUESTION_NOTIFY_PREFIX } from '../src/harness/wire.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('notifies the user of questions and replies of the agent', async (t) => {
  const notificationCenter = await startNotificationCenter();
  t.after(notificationCenter.stop);
  const app = await startSignedInApp(t, notificationCenter.environment);
  const { user } = app;
  const { print } = createHarnessControl(app.launch());
  const notify = (question: object) =>
    print('stdout', QUESTION_NOTIFY_PREFIX + JSON.stringify(question));
  const titles = () => notificationCenter.notifications.map(({ title }) => title);

  await t.test('shows each question once, and opens its session on a click', async () => {
    await user.evaluate(`globalThis.opened = [];
      addEventListener('hashchange', () => opened.push(location.hash));`);
    await notify({ sessionId: 'first', requestId: 'one' });
    await notify({ sessionId: 'first', requestId: 'one' });
    await notify({ sessionId: 'second', kind: 'approval' });
    await eventually(() => notificationCenter.notifications.length === 2);
    assert.deepEqual(titles(), ['需要你回答', '需要你确认']);
    for (const notification of notificationCenter.notifications) notification.click();
    await eventually(async () => (await user.evaluate('opened.length')) === 2);
    assert.deepEqual(await user.evaluate('opened'), ['#/session/first', '#/session/second']);
    assert.equal(await user.evaluate('ravkQuestionNotifications.takePendingSession()'), null);
  });

  await t.test('notifies of a reply only while the window is not in front', async () => {
    await notify({ sessionId: 'first', kind: 'completed' });
    const run = { outcome: 'failed', title: '日报', sessionId: 'session-task-1' };
    await print('stdout', AUTOMATION_NOTIFY_PREFIX + JSON.stringify(run));
    await eventually(() => notificationCenter.notifications.length === 3);
    assert.equal(notificationCenter.notifications[2]?.body, '「日报」运行失败，点击查看。');
    notificationCenter.notifications[2]?.click();
    await eventually(
      async () => (await user.evaluate('location.hash')) === '#/session/session-task-1',
    );

    await user.arrangesWindow({ windowState: 'minimized' });
    // The app learns a moment later that the window is minimized.
    await eventually(async () => {
      await notify({ sessionId: 'first', kind: 'completed' });
      return notificationCenter.notifications.length > 3;
    });
    assert.equal(titles()[3], '回复已完成');
  });

  await t.test('closes all notifications when the app quits', async () => {
    assert.equal(notificationCenter.notifications.at(-1)?.visible, true);
    await app.quit();
    assert.deepEqual(
      notificationCenter.notifications.filter(({ visible }) => visible),
      [],
    );
  });
});
