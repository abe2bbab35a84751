import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Deadline } from '../../common/deadline.ts';
import { createTabHost, type TabHostOptions } from './tab-host.ts';

test('gives the user and the page the whole time each, and names the one that was late', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const host = createTabHost({ commandTimeoutMs: 100 } as TabHostOptions);
  const cases = [
    { first: 'page', late: 'user', error: { code: 'unavailable', message: /user is typing/ } },
    { first: 'user', late: 'page', error: { code: 'timeout', message: /did not respond/ } },
  ] as const;
  for (const { first, late, error } of cases) {
    const { promise: response } = Promise.withResolvers<void>();
    let deadline: Deadline | undefined;
    const command = host.within((own) => {
      deadline = own;
      return response;
    }, new AbortController().signal);
    for (const whom of [first, late]) {
      deadline?.waitFor?.(whom);
      t.mock.timers.tick(99);
    }
    assert.equal(deadline?.signal.aborted, false);
    t.mock.timers.tick(1);
    await assert.rejects(command, error);
  }
});
