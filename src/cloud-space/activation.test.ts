import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createScriptedSession, SIGNED_IN } from '../account/test-session.ts';
import { type ActivatingPage, createCloudSpaceActivation } from './activation.ts';

test('runs the live parts while a user is signed in and a page uses them', () => {
  const calls: string[] = [];
  const record = (name: string) => () => void calls.push(name);
  const { session, change } = createScriptedSession(SIGNED_IN);
  const signIn = (signedIn: boolean) =>
    change(signedIn ? SIGNED_IN : { status: 'signed-out', reason: 'signed-out' });
  const activation = createCloudSpaceActivation({
    session,
    attention: { reset: record('attention'), revalidate: record('revalidate') },
    notifier: { reset: record('notifier') },
    realtime: { start: record('start'), stop: record('stop') },
    log() {},
  });
  const stopped = ['attention', 'notifier', 'stop'];
  const takeCalls = () => calls.splice(0);
  const openPage = () => {
    let close = () => {};
    const page: ActivatingPage = {
      onGone(listener) {
        close = listener;
        return () => {};
      },
    };
    return { page, close: () => close() };
  };

  const [first, second] = [openPage(), openPage()];
  activation.deactivate();
  activation.revalidate();
  assert.deepEqual(takeCalls(), []);
  activation.activate(first.page);
  activation.activate(second.page);
  first.close();
  activation.revalidate();
  assert.deepEqual(takeCalls(), ['start', 'revalidate', 'start', 'revalidate']);

  signIn(false);
  assert.deepEqual(takeCalls(), stopped);
  signIn(true);
  assert.deepEqual(takeCalls(), ['start', 'revalidate']);
  second.close();
  assert.deepEqual(takeCalls(), stopped);
  signIn(true);
  assert.deepEqual(takeCalls(), []);
});
