import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { NotificationText } from '../../platform/index.ts';
import { createAutomationNotifier } from './automation-notifier.ts';
import { createNotificationPresenter } from './presenter.ts';
import { createQuestionNotifier } from './question-notifier.ts';

/** A desktop on which the user clicks each notification at once. */
function openDesktop(show = async (_text: NotificationText) => {}) {
  const shown: NotificationText[] = [];
  const lines: string[] = [];
  const wall = { admitted: true };
  let revealed = 0;
  return {
    wall,
    shown,
    lines,
    revealed: () => revealed,
    options: {
      show: createNotificationPresenter({
        platform: {
          notifications: {
            supported: true,
            async show(text) {
              await show(text);
              shown.push(text);
              return { ended: Promise.resolve('clicked') };
            },
          },
        },
        wall,
      }),
      locale: () => 'en' as const,
      reveal: () => {
        revealed += 1;
      },
      log: (line: string) => void lines.push(line),
    },
  };
}

test('shows the page for an automation without a session, and opens nothing', async () => {
  const desktop = openDesktop();
  const notifier = createAutomationNotifier(desktop.options);
  notifier.notify({ outcome: 'succeeded', title: '{reason}', sessionId: 'session-task-1' });
  await nextTurn();
  assert.equal(desktop.shown[0]?.body, '"{reason}" finished.');
  notifier.notify({
    outcome: 'skipped',
    title: '',
    sessionId: 'automation-1',
    reason: 'create_failed',
  });
  await nextTurn();
  assert.equal(
    desktop.shown[1]?.body,
    '"Automation task" didn’t run this time: the task was not created.',
  );
  assert.deepEqual([notifier.takePendingSession(), desktop.revealed()], [null, 2]);

  notifier.notify({ outcome: 'approval', title: 'a', sessionId: 'session-task-2' });
  await nextTurn();
  assert.deepEqual(
    [notifier.takePendingSession(), notifier.takePendingSession()],
    ['session-task-2', null],
  );

  desktop.wall.admitted = false;
  notifier.notify({ outcome: 'approval', title: 'a', sessionId: 'session-task-3' });
  await nextTurn();
  assert.equal(notifier.takePendingSession(), null, 'opens nothing for the next user');
});

test('remembers a question even if it shows no notification', async () => {
  const desktop = openDesktop();
  let away = false;
  const shouldNotify = () => away;
  const { notify, takePendingSession } = createQuestionNotifier({
    ...desktop.options,
    shouldNotify,
  });
  notify({ sessionId: 'a', kind: 'completed', requestId: '1' });
  notify({ sessionId: 'a', kind: 'completed' });
  away = true;
  notify({ sessionId: 'a', kind: 'completed', requestId: '1' });
  notify({ sessionId: 'a', kind: 'completed' });
  notify({ sessionId: 'b', requestId: '1', via: 'feishu' });
  notify({ sessionId: 'b', requestId: '1', kind: 'question' });
  await nextTurn();
  assert.deepEqual(
    desktop.shown.map(({ title }) => title),
    ['Reply complete', 'Waiting for your answer in Feishu'],
  );
  assert.deepEqual(
    [takePendingSession(), takePendingSession(), takePendingSession()],
    ['a', 'b', null],
  );
});

test('logs notifications that the system did not show', async () => {
  const desktop = openDesktop(async () => {
    throw new Error('');
  });
  const run = { outcome: 'failed', title: '', sessionId: 'session-task-1' } as const;
  createAutomationNotifier(desktop.options).notify(run);
  await nextTurn();
  createAutomationNotifier({ ...desktop.options, show: () => false }).notify(run);
  assert.deepEqual(desktop.lines, [
    '[desktop] automation notification not shown by the system (failed): unknown error',
    '[desktop] automation notification not supported on this system (failed)',
  ]);
});
