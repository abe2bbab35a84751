import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { MessageOptions } from '../platform/platform.ts';
import { signedInState } from './session.ts';
import { createSignInWall } from './sign-in-wall.ts';
import { createSignOut, runSignOut, type SignOutOptions } from './sign-out.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';

test('runs all steps of the sign-out, even if one fails', async () => {
  const steps = ['stopHarness', 'endSession', 'eraseLocalData'];
  const order = ['wall', 'stopHarness', 'endSession', 'forget', 'eraseLocalData', 'returnToGate'];
  for (const failing of [undefined, ...steps]) {
    const done: string[] = [];
    const step = (name: string) => async () => {
      done.push(name);
      if (name === failing) throw new Error('no');
    };
    const result = await runSignOut({
      confirm: async () => 'erase',
      prepare: async () => {},
      raiseWall: () => void done.push('wall'),
      stopHarness: step('stopHarness'),
      endSession: step('endSession'),
      notifySignedOut: step('forget'),
      eraseLocalData: step('eraseLocalData'),
      returnToGate: step('returnToGate'),
      log: () => {},
    });
    assert.deepEqual(done, order, failing);
    assert.deepEqual(result, { kind: 'signed-out', erased: failing !== 'eraseLocalData' });
  }
});

/** Creates a signed-in user with a harness home and other folders next to it. */
async function inside(t: TestContext, changes: Partial<SignOutOptions> = {}) {
  const userData = await mkdtemp(join(tmpdir(), 'sign-out-'));
  t.after(() => rm(userData, { recursive: true, force: true }));
  for (const folder of [
    'harness/sessions',
    'harness.pre-0.2.1',
    'harness.pre-0.2.2.partial',
    'harness.import-tmp',
    'harness.import-discarded-1',
    'harness-notes',
    'launch-root/my-files-a1B2c3/edited',
    'launch-root/来自频道',
    'launch-root/report',
  ]) {
    await mkdir(join(userData, folder), { recursive: true });
    await writeFile(join(userData, folder, 'file'), 'text');
  }
  const { session } = createScriptedSession(SIGNED_IN);
  const wall = createSignInWall({ log: () => {} });
  const messages: MessageOptions[] = [];
  const done: string[] = [];
  const signOut = createSignOut({
    session,
    wall,
    locale: () => 'en',
    quitting: () => false,
    harnessHome: join(userData, 'harness'),
    launchRoot: join(userData, 'launch-root'),
    log: () => {},
    async showMessage(message) {
      messages.push(message);
      return 1;
    },
    showUnexpectedError: (error) => done.push(String(error)),
    showLeaving: () => {},
    servicesReady: Promise.resolve(),
    raiseSignInWall: wall.raise,
    stopHarnessBehindTheWall: async () => {},
    sessionListeners: {
      async signingOut() {
        if (signedInState(session)) done.push('work for the user goes on');
        done.push(`leave, ${session.getState().status}`);
      },
      signedOut: async () => void done.push(`forget, ${session.getState().status}`),
    },
    erasePageStorage: async () => void done.push('page storage'),
    eraseLogs: async () => void done.push('logs'),
    openSignInGate: async () => void done.push(`gate, ${session.getState().status}`),
    onFinished: () => done.push('finished'),
    ...changes,
  });
  const folders = (within = '') => readdir(join(userData, within));
  return { signOut, session, wall, messages, done, folders };
}

test('keeps conversations at sign-out, and erases all copies if messages', async (t) => {
  const kept = await inside(t);
  const before = await kept.folders();
  await kept.signOut.signOutAndReturnToGate();
  assert.deepEqual(await kept.folders(), before);
  assert.deepEqual(kept.done, [
    'leave, signed-in',
    'forget, signed-out',
    'gate, signed-out',
    'finished',
  ]);

  const erased = await inside(t);
  await erased.signOut.signOutAndReturnToGate('erase');
  assert.deepEqual(await erased.folders(), ['harness-notes', 'launch-root']);
  assert.deepEqual(await erased.folders('launch-root'), ['report']);
  assert.deepEqual(erased.done, [
    'leave, signed-in',
    'forget, signed-out',
    'page storage',
    'logs',
    'gate, signed-out',
    'finished',
  ]);
  // The Return key only confirms what can be undone.
  assert.deepEqual([kept.messages[0]?.defaultIndex, erased.messages[0]?.defaultIndex], [1, 0]);
  assert.match(erased.messages[0]?.detail ?? '', /Everything under \/.*\/harness is deleted/);
});

test('keeps a user signed in who cancels', async (t) => {
  const { signOut, session, wall, done, folders } = await inside(t, { showMessage: async () => 0 });
  await signOut.signOutAndReturnToGate('erase');
  assert.equal(session.getState().status, 'signed-in');
  assert.equal(wall.admitted, true);
  assert.deepEqual(done, ['finished']);
  assert.ok((await folders()).includes('harness'));
});

test('reports data that could not be erased', async (t) => {
  const { signOut, messages, done } = await inside(t, {
    harnessHome: join(import.meta.filename, 'harness'),
  });
  await signOut.signOutAndReturnToGate('erase');
  assert.equal(messages[1]?.message, 'Some local data could not be erased');
  assert.deepEqual(done, [
    'leave, signed-in',
    'forget, signed-out',
    'page storage',
    'logs',
    'gate, signed-out',
    'finished',
  ]);
});

test('runs one sign-out at a time, until its sign-in page is done', async (t) => {
  const gate = Promise.withResolvers<void>();
  const { signOut, wall, messages, done } = await inside(t, { openSignInGate: () => gate.promise });
  const first = signOut.signOutAndReturnToGate();
  await signOut.signOutAndReturnToGate('erase');
  wall.admit();
  await signOut.signOutAndReturnToGate();
  assert.equal(messages.length, 1);
  assert.equal(signOut.running, true);
  gate.reject(new Error('the page is missing'));
  await first;
  assert.equal(signOut.running, false);
  assert.deepEqual(done, [
    'leave, signed-in',
    'forget, signed-out',
    'Error: the page is missing',
    'finished',
  ]);
});

test('asks at once, but signs out only when all services have started', async (t) => {
  const started = Promise.withResolvers<void>();
  const { signOut, session, messages, done } = await inside(t, { servicesReady: started.promise });
  const leaving = signOut.signOutAndReturnToGate();
  await setImmediate();
  assert.deepEqual([messages.length, session.getState().status, done], [1, 'signed-in', []]);
  started.resolve();
  await leaving;
  assert.equal(session.getState().status, 'signed-out');
});

test('signs out when the user quits while services are still starting', async (t) => {
  const { signOut, session } = await inside(t, { servicesReady: new Promise(() => {}) });
  void signOut.signOutAndReturnToGate();
  await setImmediate();
  await signOut.finishForQuit();
  assert.equal(session.getState().status, 'signed-out');
});

test('lets the app wait until a confirmed sign-out is complete', async (t) => {
  const harness = Promise.withResolvers<void>();
  const { signOut, session, wall, folders } = await inside(t, {
    stopHarnessBehindTheWall: () => harness.promise,
    openSignInGate: () => new Promise(() => {}),
  });
  await signOut.finishForQuit();
  void signOut.signOutAndReturnToGate('erase');
  await t.waitFor(() => assert.equal(wall.admitted, false));
  const left = signOut.finishForQuit();
  harness.resolve();
  await left;
  assert.equal(session.getState().status, 'signed-out');
  assert.deepEqual(await folders(), ['harness-notes', 'launch-root']);
});
