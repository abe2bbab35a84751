import assert from 'node:assert/strict';
import { EventEmitter, on } from 'node:events';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { HarnessSnapshot } from '../harness/snapshot.ts';
import { createOrvaneAuthClient } from './auth-client.ts';
import type { LoginOutcome, SessionManager } from './session.ts';
import { createSignInGate, type SignInGateOptions } from './sign-in-gate.ts';
import { type LoginNotice, type LoginViewModel, loginNotice } from './sign-in-page.ts';
import { createSignInWall } from './sign-in-wall.ts';
import { createScriptedSession } from './test-session.ts';
import type { WorkspaceCheck } from './workspace-check.ts';

const BEN: LoginOutcome = { kind: 'signed-in', user: { id: 'ben' } };
const MEMBER: WorkspaceCheck = { kind: 'ok', slug: 'acme', name: 'Acme' };

interface GateChanges extends Partial<Omit<SignInGateOptions, 'harness'>> {
  readonly sessionChanges?: Partial<SessionManager>;
  readonly harness?: Partial<SignInGateOptions['harness']>;
  readonly browserOpens?: boolean;
  /** True if the running harness started before there were models. */
  readonly outdated?: boolean;
}

/** Opens a gate, and records what it does to the window and the harness, in order. */
function openGate(changes: GateChanges = {}) {
  const scripted = createScriptedSession({ status: 'signed-out', reason: 'no-session' });
  const session: SessionManager = {
    ...scripted.session,
    async startLogin() {
      const attempt = await scripted.session.startLogin();
      return { ...attempt, browserOpened: Promise.resolve(changes.browserOpens ?? true) };
    },
    ...changes.sessionChanges,
  };
  const wall = createSignInWall({ admitted: false, log: () => {} });
  const done: string[] = [];
  const did = (what: string) => () => void done.push(what);
  let { outdated = false } = changes;
  const drawings = new EventEmitter();
  const drawn = on(drawings, 'page');
  const gate = createSignInGate({
    session,
    wall,
    checkWorkspace: async () => MEMBER,
    locale: () => 'en',
    quitting: () => false,
    offerWebImport: async () => {},
    onAdmitted: () => {},
    quit: did('quit'),
    needsRestartForKeychain: () => false,
    restartApp: did('start again'),
    log: () => {},
    reportError: () => {},
    window: {
      showLogin: (model) => void drawings.emit('page', model),
      showSplash: did('splash'),
      release: did('release'),
      summon: did('summon'),
    },
    failure: { visible: false },
    gateway: { refreshCatalog: async () => {}, harnessNeedsRespawn: () => outdated },
    ...changes,
    harness: {
      prewarm: async () => void done.push('pre-warm'),
      takePrewarm: () => Promise.resolve(),
      async restart() {
        done.push('launch');
        outdated = false;
      },
      stop: async () => void done.push('stop'),
      snapshot: () => snapshot('ready'),
      ...changes.harness,
    },
  });
  const click = (type: 'start' | 'cancel' | 'closed') => gate.resolveLoginAction({ type });
  // Includes the steps of the harness, which are not awaited.
  const left = gate.openSignInGate().then(() => setImmediate());
  const nextPage = async (): Promise<LoginViewModel> => (await drawn.next()).value?.[0];
  return { ...scripted, session, wall, gate, done, click, nextPage, left };
}

/** Continues until the gate waits for the sign-in in the browser. */
async function startSignIn(gate: ReturnType<typeof openGate>): Promise<void> {
  await gate.nextPage();
  gate.click('start');
  assert.equal((await gate.nextPage()).stage, 'waiting');
}

function snapshot(phase: HarnessSnapshot['phase']): HarnessSnapshot {
  return {
    phase,
    message: '',
    launchDirectory: undefined,
    url: phase === 'ready' ? 'http://127.0.0.1:1' : undefined,
    authToken: undefined,
    pluginFailures: [],
    failureReason: undefined,
    logs: [],
  };
}

test('shows a notice after each refusal, and leaves nobody signed in', async () => {
  const refusals: readonly (readonly [LoginOutcome, WorkspaceCheck, LoginNotice | undefined])[] = [
    [{ kind: 'no-organization' }, MEMBER, 'no-organization'],
    [{ kind: 'multiple-organizations', count: 2 }, MEMBER, 'multiple-organizations'],
    [{ kind: 'incomplete', reason: 'denied', detail: 'no' }, MEMBER, undefined],
    [{ kind: 'failed', code: 'network_error', message: 'gone' }, MEMBER, undefined],
    [{ kind: 'not-stored', message: 'full' }, MEMBER, 'not-stored'],
    [BEN, { kind: 'not-invited' }, 'not-invited'],
    [BEN, { kind: 'profile-required' }, 'profile-required'],
    [BEN, { kind: 'unauthorized' }, 'session-rejected'],
    [BEN, { kind: 'refused', message: 'html' }, 'workspace-refused'],
  ];
  for (const [outcome, check, notice] of refusals) {
    const gate = openGate({ checkWorkspace: async () => check });
    await startSignIn(gate);
    gate.finishLogin(outcome);
    const page = await gate.nextPage();
    assert.equal(page.stage, 'failed', outcome.kind);
    assert.equal(page.notice, notice && loginNotice(notice, 'en'));
    assert.equal(gate.session.getState().status, 'signed-out');
    assert.equal(gate.wall.admitted, false);

    gate.click('start');
    assert.equal((await gate.nextPage()).notice, undefined, 'a notice is shown once');
    gate.click('closed');
    await gate.left;
  }
});

test('tells why a sign-in could not begin, and allows another try', async () => {
  const failures = [
    ['ENOTFOUND', 'start-failed'],
    ['CERT_NOT_YET_VALID', 'clock-wrong'],
    ['CERT_HAS_EXPIRED', 'clock-wrong'],
  ] as const;
  for (const [code, notice] of failures) {
    const log: string[] = [];
    const client = createOrvaneAuthClient({
      auth: { authOrigin: 'https://auth.test', clientId: 'desk' },
      request: () => Promise.reject(Object.assign(new Error('no'), { code })),
      log: (line) => log.push(line),
    });
    const startLogin = () =>
      client.startDesktopLogin({ codeChallenge: 'a' }).then(() => assert.fail());
    const gate = openGate({ sessionChanges: { startLogin } });
    await gate.nextPage();
    gate.click('start');
    const page = await gate.nextPage();
    assert.deepEqual([page.stage, page.notice], ['start', loginNotice(notice, 'en')]);
    assert.deepEqual(log, [`POST /oauth/desktop-login/flows -> failed (${code})`]);
    gate.click('closed');
    await gate.left;
  }
});

test('offers the link if the browser does not open', async () => {
  const gate = openGate({ browserOpens: false });
  await startSignIn(gate);
  const page = await gate.nextPage();
  assert.deepEqual([page.stage, page.copyLinkLabel], ['unopened', 'Copy the sign-in link']);
  gate.click('cancel');
  assert.equal((await gate.nextPage()).stage, 'start');
  gate.click('start');
  assert.equal((await gate.nextPage()).stage, 'waiting');
  assert.equal((await gate.nextPage()).stage, 'unopened');
  gate.finishLogin(BEN);
  await gate.left;
  assert.equal(gate.wall.admitted, true);
});

test('lets members in, and everybody if the workspace check fails, with the harness that is ready', async () => {
  const cases: readonly (readonly [LoginOutcome, WorkspaceCheck])[] = [
    [BEN, MEMBER],
    [BEN, { kind: 'failed', message: 'The server answered 503' }],
  ];
  for (const [outcome, check] of cases) {
    const gate = openGate({ checkWorkspace: async () => check });
    await startSignIn(gate);
    gate.finishLogin(outcome);
    await gate.left;
    assert.deepEqual(gate.done, ['pre-warm', 'summon', 'splash', 'release']);
    assert.equal(gate.wall.admitted, true);
    const state = gate.session.getState();
    assert.equal(
      state.status === 'signed-in' && state.workspaceName,
      check.kind === 'ok' ? 'Acme' : undefined,
    );
  }
});

test('restarts the app if a session can be read that was unreadable at the start', async () => {
  // The server is not asked either, because the stored token may be outdated.
  const gate = openGate({ checkWorkspace: async () => ({ kind: 'unauthorized' }) });
  await startSignIn(gate);
  gate.finishLogin({ kind: 'restored' });
  await gate.left;
  assert.deepEqual(gate.done, ['pre-warm', 'summon', 'splash', 'start again']);
  assert.equal(gate.wall.admitted, false);
});

test('restarts the app after a sign-in if the browser has started without the keychain', async () => {
  const gate = openGate({ needsRestartForKeychain: () => true });
  await startSignIn(gate);
  gate.finishLogin(BEN);
  await gate.left;
  assert.deepEqual(gate.done, ['pre-warm', 'summon', 'splash', 'start again']);
});

test('shows what fits the harness behind the page after sign-in', async () => {
  const situations: readonly (readonly [GateChanges, readonly string[]])[] = [
    [{ outdated: true }, ['splash', 'launch', 'release']],
    [
      {
        outdated: true,
        harness: { snapshot: () => snapshot('starting'), takePrewarm: () => new Promise(() => {}) },
      },
      ['splash', 'stop', 'launch', 'release'],
    ],
    [{ harness: { takePrewarm: () => Promise.reject(new Error('no')) } }, ['splash', 'release']],
    [{ harness: { snapshot: () => snapshot('failed') } }, ['splash', 'release']],
    [
      { harness: { snapshot: () => snapshot('idle'), takePrewarm: () => undefined } },
      ['splash', 'launch', 'release'],
    ],
  ];
  for (const [changes, expected] of situations) {
    const gate = openGate(changes);
    await startSignIn(gate);
    gate.finishLogin(BEN);
    await gate.left;
    assert.deepEqual(gate.done.slice(2), expected);
  }
});

test('leaves the window to the startup failure page, before and after sign-in', async () => {
  const failure = { visible: true };
  const held = Promise.withResolvers<void>();
  const gate = openGate({
    failure,
    harness: { snapshot: () => snapshot('idle') },
    log: (line) => void (line.includes('render held') && held.resolve()),
  });
  await held.promise;
  failure.visible = false;
  await startSignIn(gate);
  failure.visible = true;
  gate.finishLogin(BEN);
  await gate.left;
  assert.deepEqual(gate.done, ['pre-warm', 'summon', 'splash', 'release']);
  assert.equal(gate.wall.admitted, true);
});

test('signs nobody in after a cancelled sign-in, even during the workspace check', async () => {
  const check = Promise.withResolvers<WorkspaceCheck>();
  const asked = Promise.withResolvers<void>();
  const gate = openGate({
    checkWorkspace() {
      asked.resolve();
      return check.promise;
    },
  });
  await startSignIn(gate);
  gate.click('cancel');
  assert.equal((await gate.nextPage()).stage, 'start');

  gate.click('start');
  await gate.nextPage();
  gate.finishLogin(BEN);
  await asked.promise;
  gate.click('cancel');
  assert.equal((await gate.nextPage()).stage, 'start');
  assert.equal(gate.session.getState().status, 'signed-out');

  // The late response must not change the page or the next sign-in.
  gate.click('start');
  await gate.nextPage();
  check.resolve({ kind: 'not-invited' });
  await check.promise;
  assert.equal(gate.session.getState().status, 'awaiting-browser');
  gate.click('closed');
  await gate.left;
});

test('quits when the window is closed, whatever the gate is waiting for', async () => {
  const moments: Readonly<Record<string, (gate: ReturnType<typeof openGate>) => Promise<void>>> = {
    async 'a click'(gate) {
      await gate.nextPage();
      gate.click('closed');
    },
    async 'the browser'(gate) {
      await startSignIn(gate);
      gate.click('closed');
    },
    async 'the auth server, which has not begun the sign-in yet'(gate) {
      await gate.nextPage();
      gate.click('start');
      gate.click('closed');
    },
    async 'the end of a session that was refused'(gate) {
      await startSignIn(gate);
      gate.session.subscribe((state) => {
        if (state.status === 'signed-out') gate.click('closed');
      });
      gate.finishLogin({ kind: 'no-organization' });
    },
  };
  for (const [moment, close] of Object.entries(moments)) {
    const gate = openGate();
    await close(gate);
    await gate.left;
    const done = gate.done.filter((what) => what !== 'summon');
    assert.deepEqual(done, ['pre-warm', 'quit'], moment);
    assert.equal(gate.session.getState().status, 'signed-out', moment);
  }

  const login = Promise.withResolvers<never>();
  const silent = openGate({
    sessionChanges: {
      startLogin: () => login.promise,
      cancelLogin: async () => login.reject(new Error('cancelled')),
    },
  });
  await silent.nextPage();
  silent.click('start');
  silent.click('closed');
  await silent.left;
});

test('applies a click only to the page on which it was made', async () => {
  const drawn: string[] = [];
  const whileDrawing = [
    // Before the page has finished loading, and a double click.
    () => ['start', 'start'] as const,
    () => gate.finishLogin({ kind: 'no-organization' }),
    // The first click was made on the waiting page, which has just been replaced.
    () => ['cancel', 'start'] as const,
    () => ['closed'] as const,
  ];
  const gate = openGate({
    window: {
      async showLogin({ stage }) {
        await null;
        drawn.push(stage);
        for (const type of whileDrawing.shift()?.() ?? []) gate.click(type);
      },
      showSplash() {},
      release() {},
      summon() {},
    },
  });
  await gate.left;
  assert.deepEqual(drawn, ['start', 'waiting', 'failed', 'waiting']);
});

test('joins a gate that is already open', async () => {
  const gate = openGate();
  await gate.nextPage();
  const joined = gate.gate.openSignInGate({ afterSignOut: true });
  gate.click('start');
  assert.equal((await gate.nextPage()).stage, 'waiting');
  gate.finishLogin(BEN);
  await Promise.all([gate.left, joined]);
  assert.deepEqual(gate.done, ['pre-warm', 'summon', 'splash', 'release']);
});

test('refuses a session although it cannot be deleted', async () => {
  const log: string[] = [];
  const gate = openGate({
    checkWorkspace: async () => ({ kind: 'not-invited' }),
    sessionChanges: { signOut: () => Promise.reject(new Error('the disk is read-only')) },
    log: (line) => log.push(line),
  });
  await startSignIn(gate);
  gate.finishLogin(BEN);
  assert.equal((await gate.nextPage()).notice, loginNotice('not-invited', 'en'));
  assert.match(log.join('\n'), /the disk is read-only/);
  gate.click('closed');
  await gate.left;
});

test('starts no harness for a session that ends while the harness is starting', async () => {
  const prewarm = Promise.withResolvers<void>();
  const onTheWay = Promise.withResolvers<void>();
  const gate = openGate({
    harness: {
      takePrewarm() {
        onTheWay.resolve();
        return prewarm.promise;
      },
    },
  });
  await startSignIn(gate);
  gate.finishLogin(BEN);
  await onTheWay.promise;
  gate.wall.raise();
  const next = gate.gate.openSignInGate({ afterSignOut: true, notice: 'Expired' });
  assert.equal((await gate.nextPage()).notice, 'Expired');
  gate.click('start');
  await gate.nextPage();
  gate.finishLogin(BEN);
  prewarm.resolve();
  await Promise.all([gate.left, next]);
  assert.deepEqual(gate.done, ['pre-warm', 'summon', 'splash', 'summon', 'splash', 'release']);
});
