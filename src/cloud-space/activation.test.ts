import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createScriptedSession, SIGNED_IN } from '../account/test-session.ts';
import { type ActivatingPage, createCloudSpaceActivation } from './activation.ts';

test('the channels live while somebody is signed in and a page wants them', () => {
  const done: string[] = [];
  const note = (word: string) => () => void done.push(word);
  const { session, change } = createScriptedSession(SIGNED_IN);
  const signIn = (signedIn: boolean) =>
    change(signedIn ? SIGNED_IN : { status: 'signed-out', reason: 'signed-out' });
  const activation = createCloudSpaceActivation({
    session,
    attention: { reset: note('attention'), revalidate: note('revalidate') },
    notifier: { reset: note('notifier') },
    realtime: { start: note('start'), stop: note('stop') },
    log() {},
  });
  const halted = ['attention', 'notifier', 'stop'];
  const since = () => done.splice(0);
  const openPage = () => {
    let leave = () => {};
    const page: ActivatingPage = {
      onGone(listener) {
        leave = listener;
        return () => {};
      },
    };
    return { page, leaves: () => leave() };
  };

  const [first, second] = [openPage(), openPage()];
  activation.deactivate();
  activation.revalidate();
  assert.deepEqual(since(), []);
  activation.activate(first.page);
  activation.activate(second.page);
  first.leaves();
  activation.revalidate();
  assert.deepEqual(since(), ['start', 'revalidate', 'start', 'revalidate']);

  signIn(false);
  assert.deepEqual(since(), halted);
  signIn(true);
  assert.deepEqual(since(), ['start', 'revalidate']);
  second.leaves();
  assert.deepEqual(since(), halted);
  signIn(true);
  assert.deepEqual(since(), []);
});
