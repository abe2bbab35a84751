import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startNotificationCenter } from '../../../peers/desktop-tools/notification-center.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createBusNotifications } from './bus-notifications.ts';
import { createNotifications } from './notifications.ts';
import { createSessionBus, sessionBusAddress } from './session-bus.ts';

function notificationsAt(address: string | undefined) {
  const name = () => 'Orvane AI';
  const bus = createSessionBus(() => address);
  return createNotifications(createBusNotifications({ bus, name, icon: () => '/icon.png' }));
}

test('shows a notification with its exact text, and reports a click or its end', async (t) => {
  const centre = await startNotificationCenter();
  t.after(centre.stop);
  const address = sessionBusAddress(centre.environment);
  const { supported, show } = notificationsAt(address);
  assert.equal(supported, true);

  const first = await show({ title: 'Task\0 <1>', body: '<b>a & b\0</b>' });
  const second = await show({ title: '二', body: '' });
  const [task, other] = centre.notifications;
  assert.deepEqual(
    [task?.app, task?.title, task?.body],
    ['Orvane AI', 'Task <1>', '&lt;b&gt;a &amp; b&lt;/b&gt;'],
  );
  other?.close();
  assert.equal(await second.ended, 'closed');
  task?.click();
  assert.equal(await first.ended, 'clicked');
  await eventually(() => task?.visible === false);

  const quitting = notificationsAt(address);
  const last = await quitting.show({ title: 'Last', body: '' });
  await quitting.closeAll();
  assert.equal(await last.ended, 'closed');
  assert.equal(centre.notifications.at(-1)?.visible, false);

  const third = await show({ title: 'Three', body: '' });
  centre.refuse('Too many notifications');
  await assert.rejects(show({ title: 'Four', body: '' }), /Too many notifications/);
  await centre.stop();
  assert.equal(await third.ended, 'closed');
});

test('rejects with a reason if the session has no bus or no notification server', async () => {
  assert.equal(notificationsAt(sessionBusAddress({})).supported, false);
  const { supported, show } = notificationsAt('unix:path=/nowhere/bus');
  assert.equal(supported, true);
  await assert.rejects(show({ title: 'One', body: '' }), /closed/);
  await assert.rejects(notificationsAt('strange:').show({ title: 'One', body: '' }), /strange/);
});
