import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createCompanions } from './companions.ts';

test('whoever signs out waits for all that belongs to them, whatever fails of it', async () => {
  const log: string[] = [];
  const done: string[] = [];
  const slow = Promise.withResolvers<void>();
  const companions = createCompanions((line) => log.push(line));
  companions.join({
    parting: 'clearing connector credentials',
    leave: () => Promise.reject(new Error('the disk is full')),
  });
  companions.join({
    parting: 'removing the workspace assistants',
    async leave() {
      await slow.promise;
      done.push('assistants');
    },
    forget() {
      throw new Error('gone');
    },
  });

  const left = companions.leave().then(() => done.push('left'));
  await new Promise(setImmediate);
  assert.deepEqual(done, []);
  slow.resolve();
  await left;
  await companions.forget();
  assert.deepEqual(done, ['assistants', 'left']);
  assert.deepEqual(log, [
    '[desktop] sign-out: clearing connector credentials failed (the disk is full)',
    '[desktop] sign-out: removing the workspace assistants failed: gone',
  ]);
});
