import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SessionState } from './session.ts';
import { type SessionGuardOptions, startSessionGuard } from './session-guard.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';

const EXPIRED: SessionState = { status: 'signed-out', reason: 'session-expired' };
const NO_SESSION: SessionState = { status: 'signed-out', reason: 'no-session' };

/** Creates a signed-in user and a guard, whose actions are recorded in order. */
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

test('returns to the sign-in page once when the session ends', async () => {
  const { guard, change, done } = guardSession();
  change(EXPIRED);
  change(NO_SESSION);
  await guard.revalidate();
  assert.deepEqual(done, ['wall', 'stop', 'session-expired']);
});

test('returns to the sign-in page although the harness does not stop', async () => {
  const { guard, change, done } = guardSession({
    stopHarness: () => Promise.reject(new Error('it hangs')),
  });
  change(EXPIRED);
  await guard.revalidate();
  assert.deepEqual(done, ['wall', 'session-expired']);
});

test('returns again if another session ends before the return is complete', async () => {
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

test('notices later that the session ended while the user was asked about signing out', async () => {
  const { guard, change, inside, done } = guardSession();
  inside.admitted = false;
  change(EXPIRED);
  await guard.revalidate();
  assert.deepEqual(done, []);
  inside.admitted = true;
  await guard.revalidate();
  assert.deepEqual(done, ['wall', 'stop', 'session-expired']);
});

test("ignores the user's own sign-out, and a session that ends while the app quits", async () => {
  const { guard, session, change, done } = guardSession();
  await session.signOut();
  change(SIGNED_IN);
  guard.stop();
  change(EXPIRED);
  await guard.revalidate();
  assert.deepEqual(done, []);
});
