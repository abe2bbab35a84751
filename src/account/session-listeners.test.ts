import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSessionListeners } from './session-listeners.ts';

test('waits for all listeners at sign-out, even if some fail', async () => {
  const log: string[] = [];
  const done: string[] = [];
  const slow = Promise.withResolvers<void>();
  const listeners = createSessionListeners((line) => log.push(line));
  listeners.add({
    signOutStep: 'clearing connector credentials',
    onSigningOut: () => Promise.reject(new Error('the disk is full')),
  });
  listeners.add({
    signOutStep: 'removing the workspace assistants',
    async onSigningOut() {
      await slow.promise;
      done.push('assistants');
    },
    onSignedOut() {
      throw new Error('gone');
    },
  });

  const left = listeners.signingOut().then(() => done.push('left'));
  await new Promise(setImmediate);
  assert.deepEqual(done, []);
  slow.resolve();
  await left;
  await listeners.signedOut();
  assert.deepEqual(done, ['assistants', 'left']);
  assert.deepEqual(log, [
    '[desktop] sign-out: clearing connector credentials failed (the disk is full)',
    '[desktop] sign-out: removing the workspace assistants failed: gone',
  ]);
});
