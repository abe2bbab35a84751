import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SessionState } from './session.ts';
import { type SessionGuardOptions, startSessionGuard } from './session-guard.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';

const EXPIRED: SessionState = { status: 'signed-out', reason: 'session-expired' };
const NO_SESSION: SessionState = { status: 'signed-out', reason: 'no-session' };

/** A person inside the app, and what the guard does about them, in order. */
function guardSession(steps: Partial<SessionGuardOptions['steps']> = {}) {
  const scripted = createScriptedSession(SIGNED_IN);
  const inside = { admitted: true };
  const done: string[] = [];
  const guard = startSessionGuard({
    session: scripted.session,
    isAdmitted: () => inside.admitted,
    steps: {
      raiseWall() {
        inside.admitted = false;
        done.push('wall');
      },
      stopHarness: async () => void done.push('stop'),
      returnToGate: async (reason) => void done.push(reason),
      ...steps,
    },
    log: () => {},
  });
  return { ...scripted, guard, inside, done };
}

test('a session that ends inside the app leads back to the sign-in page, once', async () => {
  const { guard, change, done } = guardSession();
  change(EXPIRED);
  change(NO_SESSION);
  await guard.revalidate();
  assert.deepEqual(done, ['wall', 'stop', 'session-expired']);
});

test('a harness that does not stop keeps nobody from the sign-in page', async () => {
  const { guard, change, done } = guardSession({
    stopHarness: () => Promise.reject(new Error('it hangs')),
  });
  change(EXPIRED);
  await guard.revalidate();
  assert.deepEqual(done, ['wall', 'session-expired']);
});

test('a session that ends before the return from the last one is over gets its own', async () => {
  const { guard, change, inside, done } = guardSession({
    async returnToGate(reason) {
      if (reason === 'session-expired') {
        change(SIGNED_IN);
        inside.admitted = true;
        change(NO_SESSION);
      }
      done.push(reason);
    },
  });
  change(EXPIRED);
  await guard.revalidate();
  assert.deepEqual(done, ['wall', 'stop', 'session-expired', 'wall', 'stop', 'no-session']);
});

test('a session that ended while the person was asked about signing out is noticed then', async () => {
  const { guard, change, inside, done } = guardSession();
  inside.admitted = false;
  change(EXPIRED);
  await guard.revalidate();
  assert.deepEqual(done, []);
  inside.admitted = true;
  await guard.revalidate();
  assert.deepEqual(done, ['wall', 'stop', 'session-expired']);
});

test('the person’s own sign-out, and an app that quits, are left alone', async () => {
  const { guard, session, change, done } = guardSession();
  await session.signOut();
  change(SIGNED_IN);
  guard.stop();
  change(EXPIRED);
  await guard.revalidate();
  assert.deepEqual(done, []);
});
