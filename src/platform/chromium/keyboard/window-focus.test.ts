import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { eventually } from '../../../../tests/support/until.ts';
import { createWindowFocus } from './window-focus.ts';

test('keeps the focus of a window while one of its parts reports it late', async () => {
  const events: string[] = [];
  let held = true;
  let checkCount = 0;
  const focus = createWindowFocus({
    async checkParts() {
      checkCount += 1;
      return held;
    },
    onListenerError: assert.ifError,
  });
  focus.onGained(() => void events.push('gained'));
  focus.onLost(() => void events.push('lost'));
  focus.update(true);
  focus.update(false);
  await eventually(() => checkCount === 1);
  focus.update(true);
  await sleep(0);
  assert.deepEqual(events, ['gained']);

  held = false;
  focus.update(false);
  await eventually(() => events.length > 1);
  assert.deepEqual([events, focus.focused], [['gained', 'lost'], false]);
});
