import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startNotificationCenter } from '../../../peers/desktop-tools/notification-center.ts';
import { eventually } from '../../../tests/support/until.ts';
import { setDockBadge } from './badge.ts';
import { createSessionBus, sessionBusAddress } from './session-bus.ts';

test('shows the latest number in a Linux dock, and removes it for 0', async (t) => {
  const centre = await startNotificationCenter();
  t.after(centre.stop);
  const bus = createSessionBus(() => sessionBusAddress(centre.environment));
  await setDockBadge(bus, 'orvaneai.desktop', 7);
  await setDockBadge(bus, 'orvaneai.desktop', 120);
  await eventually(() => centre.badges.get('orvaneai.desktop') === 120);
  await setDockBadge(bus, 'orvaneai.desktop', 0);
  await eventually(() => centre.badges.size === 0);
});

test('rejects with a reason if the dock cannot be reached, and does nothing without a bus', async () => {
  await setDockBadge(
    createSessionBus(() => undefined),
    'orvaneai.desktop',
    1,
  );
  const bus = createSessionBus(() => 'unix:path=/nowhere/bus');
  await assert.rejects(setDockBadge(bus, 'orvaneai.desktop', 1), /closed/);
  await assert.rejects(setDockBadge(bus, undefined, 1), /does not know/);
});
