import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { eventually } from '../../../tests/support/until.ts';
import { createWindowFocus } from './window-focus.ts';

test('keeps the focus of a window while one of its parts reports it late', async () => {
  const told: string[] = [];
  let held = true;
  let asked = 0;
  const focus = createWindowFocus({
    async checkParts() {
      asked += 1;
      return held;
    },
    onListenerError: assert.ifError,
  });
  focus.onGained(() => void told.push('gained'));
  focus.onLost(() => void told.push('lost'));
  const [page, menu] = [{}, {}];
  focus.update(page, true);
  focus.update(page, false);
  await eventually(() => asked === 1);
  focus.update(menu, true);
  await sleep(0);
  assert.deepEqual(told, ['gained']);

  held = false;
  focus.update(menu, false);
  await eventually(() => told.length > 1);
  assert.deepEqual([told, focus.focused], [['gained', 'lost'], false]);
});
