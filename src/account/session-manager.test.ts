import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createBackgroundWork } from '../common/background-work.ts';
import type { AuthClient, DesktopLoginPoll, TokenSet } from './auth-client.ts';
import { OrvaneAuthError } from './auth-error.ts';
import { type AuthRecord, type AuthStore, AuthStoreError } from './auth-store.ts';
import type { LoginOutcome, SessionState } from './session.ts';
import { createSessionManager } from './session-manager.ts';

const NOW = Date.parse('2030-01-01');
const SECOND = 1000;
const STORED: AuthRecord = {
  accessToken: 'old access',
  refreshToken: 'old',
  accessTokenExpiresAt: NOW + 59 * SECOND,
  user: { id: 'ann' },
  workspaceSlug: 'w',
  workspaceName: 'W',
  organizationId: 'o1',
};
const NO_SESSION: SessionState = { status: 'signed-out', reason: 'no-session' };

const unavailable = new OrvaneAuthError(503, 'invalid_response', 'unavailable');
const invalidGrant = new OrvaneAuthError(400, 'invalid_grant', 'refused');
const rejecting = (error: Error) => () => Promise.reject(error);
const polling = (poll: DesktopLoginPoll) => ({ pollDesktopLogin: async () => poll });

function tokens(name: string): TokenSet {
  const accessToken = `${name} access`;
  return { tokenType: 'Bearer', accessToken, refreshToken: name, expiresIn: 3600 };
}

interface Situation {
  readonly stored?: AuthRecord;
  readonly locked?: boolean;
  /** Replaces operations of the auth server. */
  readonly server?: Partial<AuthClient>;
  /** The server responds to this request only after `release`. */
  readonly hold?: keyof AuthClient;
}

/** Creates a session manager whose clock only moves while it waits. */
function start({ stored = {}, locked = false, server = {}, hold }: Situation = {}) {
  const log: string[] = [];
  const waits: number[] = [];
  const opened: string[] = [];
  const revoked: string[] = [];
  const disk = { content: stored, locked };
  const clock = { time: NOW };
  const reached = Promise.withResolvers<void>();
  const released = Promise.withResolvers<void>();

  const client: AuthClient = {
    startDesktopLogin: async () => ({
      flowId: 'f',
      authorizeUrl: `https://auth.test/${opened.length}`,
      pollToken: 'p',
      expiresAt: undefined,
      pollIntervalSec: 2,
    }),
    pollDesktopLogin: async () => ({ status: 'ready', code: 'c', redirectUri: 'r', state: 's' }),
    exchangeCode: async () => tokens('exchanged'),
    listOrganizations: async () => [{ id: 'o2', name: null, role: null }],
    switchOrganization: async () => tokens('bound'),
    getUserInfo: async () => {
      return { sub: 'ben', email: null, name: null, firstName: 'Ben', lastName: 'Bo' };
    },
    refresh: async () => tokens('refreshed'),
    revoke: async ({ refreshToken }) => void revoked.push(refreshToken),
    ...server,
  };
  const store: AuthStore = {
    path: '',
    read: () => (disk.locked ? undefined : disk.content),
    unlock() {
      if (disk.locked) throw new AuthStoreError();
    },
    write(changes) {
      if (disk.locked) throw new AuthStoreError();
      disk.content = JSON.parse(JSON.stringify({ ...disk.content, ...changes }));
      return disk.content;
    },
    clear() {
      disk.content = {};
    },
  };
  const background = createBackgroundWork();
  const session = createSessionManager({
    track: background.track,
    client: new Proxy(client, {
      get: (target, step) => async (options: unknown) => {
        if (step === hold) {
          reached.resolve();
          await released.promise;
        }
        return Reflect.get(target, step)(options);
      },
    }),
    store,
    openExternal: async (address) => void opened.push(address),
    log: (line) => log.push(line),
    now: () => clock.time,
    async wait(milliseconds) {
      waits.push(milliseconds);
      clock.time += milliseconds;
    },
  });
  session.restore();
  return {
    session,
    background,
    disk,
    clock,
    log,
    waits,
    opened,
    revoked,
    reached: reached.promise,
    release: released.resolve,
  };
}

test('restores the state from the stored session', () => {
  const { organizationId, ...unbound } = STORED;
  const cases: readonly (readonly [AuthRecord, SessionState['status'], string?, AuthRecord?])[] = [
    [{}, 'signed-out', 'no-session', {}],
    [STORED, 'signed-in'],
    [{ refreshToken: 'r', organizationId }, 'signed-in'],
    [unbound, 'signed-out', 'organization-required', {}],
    [{ accessToken: 'a', workspaceSlug: 'w' }, 'signed-out', 'no-session', {}],
  ];
  for (const [stored, status, reason, left = stored] of cases) {
    const { session, disk } = start({ stored });
    const state = session.getState();
    assert.equal(state.status, status);
    assert.equal(state.status === 'signed-out' ? state.reason : undefined, reason);
    assert.deepEqual(disk.content, left);
  }
});

test('leaves nothing behind after a sign-in without a session', async () => {
  const organization = { id: 'o', name: null, role: null };
  const forbidden = new OrvaneAuthError(403, 'forbidden', 'no');
  const failed = ({ code, message }: OrvaneAuthError) =>
    ({ kind: 'failed', code, message }) as const;
  const incomplete = (reason: 'timeout' | 'invalid-flow' | 'code-rejected') =>
    ({ kind: 'incomplete', reason }) as const;
  const denied = { kind: 'incomplete', reason: 'denied', detail: 'd' } as const;
  const cases: readonly (readonly [Partial<AuthClient>, LoginOutcome, revoked?: string])[] = [
    [polling({ status: 'pending' }), incomplete('timeout')],
    [polling({ status: 'denied', error: 'd' }), denied],
    [polling({ status: 'invalid_flow' }), incomplete('invalid-flow')],
    [{ pollDesktopLogin: rejecting(forbidden) }, failed(forbidden)],
    [{ exchangeCode: rejecting(invalidGrant) }, incomplete('code-rejected')],
    [{ exchangeCode: rejecting(unavailable) }, failed(unavailable)],
    [{ listOrganizations: async () => [] }, { kind: 'no-organization' }, 'exchanged'],
    [
      { listOrganizations: async () => [organization, organization] },
      { kind: 'multiple-organizations', count: 2 },
      'exchanged',
    ],
    [{ switchOrganization: rejecting(unavailable) }, failed(unavailable), 'exchanged'],
  ];
  for (const [server, outcome, token] of cases) {
    const { session, disk, revoked } = start({ server });
    const attempt = await session.startLogin();
    assert.equal(session.getState().status, 'awaiting-browser');
    assert.deepEqual(await attempt.completed, outcome);
    assert.deepEqual(session.getState(), NO_SESSION);
    assert.deepEqual(revoked, token ? [token] : []);
    assert.deepEqual(disk.content, {});
  }
});

test('takes over nothing from an earlier session', async () => {
  const ben = { id: 'ben', email: undefined, displayName: 'Ben Bo' };
  for (const [server, user] of [
    [{}, ben],
    [{ getUserInfo: rejecting(unavailable) }, undefined],
  ] as const) {
    const { session, disk } = start({ server, stored: STORED });
    const attempt = await session.startLogin();
    assert.deepEqual(await attempt.completed, { kind: 'signed-in', user });
    assert.equal(await session.getAccessToken(), 'bound access');
    assert.equal(session.getOrganizationId(), 'o2');
    assert.equal(disk.content.user?.id, user?.id);
    assert.equal(disk.content.workspaceSlug, undefined);
  }
});

test('ignores late responses after a sign-in was cancelled or the user signed out', async () => {
  const steps: readonly (readonly [keyof AuthClient, obtained?: string])[] = [
    ['startDesktopLogin'],
    ['pollDesktopLogin'],
    ['exchangeCode', 'exchanged'],
    ['listOrganizations', 'exchanged'],
    ['switchOrganization', 'bound'],
    ['getUserInfo', 'bound'],
  ];
  for (const [hold, obtained] of steps) {
    for (const end of ['cancelLogin', 'signOut'] as const) {
      const { session, disk, revoked, opened, reached, release } = start({ hold });
      const attempt = session.startLogin();
      await reached;
      const ended = session[end]();
      release();
      assert.deepEqual(await (await attempt).completed, { kind: 'cancelled' }, `${end} at ${hold}`);
      await ended;
      assert.equal(session.getState().status, 'signed-out');
      assert.deepEqual(revoked, obtained ? [obtained] : []);
      assert.deepEqual(disk.content, {});
      assert.equal(opened.length, hold === 'startDesktopLogin' ? 0 : 1);
    }
  }
});

test('cancels a sign-in that the server has not started yet', async () => {
  const startDesktopLogin: AuthClient['startDesktopLogin'] = ({ signal }) =>
    new Promise((_, reject) => signal?.addEventListener('abort', () => reject(unavailable)));
  const { session } = start({ server: { startDesktopLogin } });
  const attempt = session.startLogin();
  await setImmediate();
  await session.cancelLogin();
  assert.deepEqual(await (await attempt).completed, { kind: 'cancelled' });
});

test('completes only the newest of several sign-ins, and stays in the waiting state meanwhile', async () => {
  const { session, opened, reached, release } = start({ hold: 'exchangeCode' });
  const first = await session.startLogin();
  await reached;
  const states: string[] = [];
  session.subscribe(({ status }) => states.push(status));
  const newer = Promise.all([session.startLogin(), session.startLogin()]);
  release();
  const outcomes = await Promise.all([first, ...(await newer)].map(({ completed }) => completed));
  assert.deepEqual(
    outcomes.map(({ kind }) => kind),
    ['cancelled', 'cancelled', 'signed-in'],
  );
  assert.deepEqual(states, ['awaiting-browser', 'signed-in']);
  assert.equal(opened.length, 2);
});

test('polls through slow-downs and errors until the time is over', async () => {
  const responses = [
    'slow_down',
    'pending',
    unavailable,
    unavailable,
    'slow_down',
    'expired',
  ] as const;
  let next = 0;
  const { session, waits, log } = start({
    server: {
      async pollDesktopLogin() {
        const status = responses[next++] ?? 'pending';
        if (status instanceof Error) throw status;
        return { status };
      },
    },
  });
  const { completed } = await session.startLogin();
  assert.deepEqual(await completed, { kind: 'incomplete', reason: 'expired' });
  assert.deepEqual(waits, [2000, 7000, 7000, 7000, 7000, 12_000]);
  assert.equal(log.filter((line) => line.includes('retrying quietly')).length, 1);
  assert.equal(log.filter((line) => line.includes('recovered')).length, 1);

  const later = await session.startLogin();
  assert.equal((await later.completed).kind, 'incomplete');
  assert.equal(
    waits.slice(responses.length).reduce((sum, time) => sum + time),
    15 * 60 * SECOND,
  );
});

test('ends a sign-in with its flow, unless the clock of this computer is wrong', async () => {
  for (const [minutes, limit] of [
    [5, 5],
    [60, 15],
    [-60, 15],
  ] as const) {
    const flow = { flowId: 'f', authorizeUrl: 'https://auth.test/', pollToken: 'p' };
    const expiresAt = NOW + minutes * 60 * SECOND;
    const startDesktopLogin = async () => ({ ...flow, expiresAt, pollIntervalSec: 0.1 });
    const { session, waits } = start({ server: { startDesktopLogin } });
    const attempt = await session.startLogin();
    assert.equal(attempt.expiresAt, NOW + limit * 60 * SECOND);
    assert.equal((await attempt.completed).kind, 'signed-in');
    assert.deepEqual(waits, [SECOND]);
  }
});

test('renews a token in its last minute, once for all callers', async () => {
  let renewals = 0;
  const refresh = async () => tokens(`renewed ${++renewals}`);
  const { session, disk, clock } = start({ stored: STORED, server: { refresh } });
  clock.time = NOW - 2 * SECOND;
  assert.equal(await session.getAccessToken(), 'old access');
  clock.time = NOW;
  const ten = await Promise.all(Array.from({ length: 10 }, session.getAccessToken));
  assert.deepEqual(new Set(ten), new Set(['renewed 1 access']));
  assert.equal(await session.getAccessToken(), 'renewed 1 access');
  assert.equal(await session.refreshAccessToken(), 'renewed 2 access');
  assert.equal(disk.content.refreshToken, 'renewed 2');
  assert.equal(disk.content.organizationId, 'o1');
});

test('ends the session only if the auth server itself refuses the token', async () => {
  const refusal = new OrvaneAuthError(401, 'invalid_grant', 'revoked');
  const proxyPage = new OrvaneAuthError(401, 'invalid_response', 'HTML');
  for (const [error, token, status, stored] of [
    [refusal, null, 'signed-out', {}],
    [proxyPage, 'old access', 'signed-in', STORED],
    [unavailable, 'old access', 'signed-in', STORED],
  ] as const) {
    const { session, disk } = start({ stored: STORED, server: { refresh: rejecting(error) } });
    assert.equal(await session.getAccessToken(), token);
    const state = session.getState();
    assert.equal(state.status, status);
    if (state.status === 'signed-out') assert.equal(state.reason, 'session-expired');
    assert.deepEqual(disk.content, stored);
  }
});

test('ignores a renewal that ends after its session', async () => {
  for (const late of ['renewed', 'refused'] as const) {
    const renewals: PromiseWithResolvers<TokenSet>[] = [];
    const refresh = () => {
      const renewal = Promise.withResolvers<TokenSet>();
      renewals.push(renewal);
      return renewal.promise;
    };
    const { session, disk, revoked } = start({ stored: STORED, server: { refresh } });
    const former = session.getAccessToken();
    await session.signOut();
    assert.deepEqual(disk.content, {});
    assert.equal(await session.getAccessToken(), null);
    await (await session.startLogin()).completed;
    const current = session.refreshAccessToken();

    if (late === 'renewed') renewals[0]?.resolve(tokens('late'));
    else renewals[0]?.reject(invalidGrant);
    assert.equal(await former, null);
    assert.deepEqual(revoked, late === 'renewed' ? ['old', 'late'] : ['old']);
    assert.equal(disk.content.refreshToken, 'bound');

    renewals[1]?.resolve(tokens('current'));
    assert.equal(await current, 'current access');
    assert.equal(session.getState().status, 'signed-in');
  }
});

test('asks again for a user whom the server could not name during sign-in', async () => {
  let requests = 0;
  const getUserInfo = async () => {
    requests += 1;
    if (requests < 3) throw unavailable;
    return { sub: 'ben', email: null, name: 'Ben', firstName: null, lastName: null };
  };
  const { session, disk, clock } = start({ server: { getUserInfo } });
  const known = new Promise((resolve) => {
    session.subscribe((state) => state.status === 'signed-in' && state.user && resolve(state.user));
  });
  const { completed } = await session.startLogin();
  assert.deepEqual(await completed, { kind: 'signed-in', user: undefined });
  await Promise.all([session.getAccessToken(), session.getAccessToken()]);
  clock.time += 59 * SECOND;
  await session.getAccessToken();
  assert.equal(requests, 2, 'a server that cannot tell is asked once a minute');
  clock.time += SECOND;
  await session.getAccessToken();
  assert.deepEqual(await known, { id: 'ben', displayName: 'Ben' });
  assert.equal(disk.content.user?.id, 'ben');
  await session.getAccessToken();
  assert.equal(requests, 3);
});

test('does not wait long for a new token, but keeps it when it arrives', async (t) => {
  const { session, background, disk, reached, release } = start({
    stored: STORED,
    hold: 'refresh',
  });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const waiting = session.getAccessToken();
  await reached;
  t.mock.timers.tick(20 * SECOND);
  assert.equal(await waiting, 'old access');
  assert.equal(await session.refreshAccessToken(), 'old access');
  t.mock.timers.reset();
  release();
  await background.settled(60 * SECOND);
  assert.equal(disk.content.refreshToken, 'refreshed');
  assert.equal(await session.getAccessToken(), 'refreshed access');
});

test('allows a quitting app to wait for a token that is being renewed', async () => {
  const { session, background, disk, reached, release } = start({
    stored: STORED,
    hold: 'refresh',
  });
  void session.getAccessToken();
  await reached;
  const settled = background.settled(60 * SECOND);
  release();
  await settled;
  assert.equal(disk.content.refreshToken, 'refreshed');
});

test('does not wait for the server to revoke a token', async () => {
  const refused = start({ hold: 'revoke', server: { listOrganizations: async () => [] } });
  const attempt = await refused.session.startLogin();
  assert.deepEqual(await attempt.completed, { kind: 'no-organization' });

  const { session, disk, release } = start({ stored: STORED, hold: 'revoke' });
  await session.signOut();
  assert.deepEqual(session.getState(), { status: 'signed-out', reason: 'signed-out' });
  assert.deepEqual(disk.content, {});
  session.rememberWorkspace('late', 'Late');
  assert.deepEqual(disk.content, {});
  release();
});

test('keeps the session while the keychain is locked', async () => {
  const unreadable = start({ stored: STORED, locked: true });
  assert.deepEqual(unreadable.session.getState(), NO_SESSION);
  assert.equal(unreadable.session.isUnreadable(), true);
  assert.equal(start().session.isUnreadable(), false);
  assert.equal(await unreadable.session.getAccessToken(), null);
  assert.equal(unreadable.disk.content, STORED);

  const { session, disk } = start({ stored: STORED });
  disk.locked = true;
  assert.equal(await session.getAccessToken(), 'refreshed access');
  assert.equal(await session.getAccessToken(), 'refreshed access');
  assert.equal(disk.content, STORED);
  disk.locked = false;
  assert.equal(await session.getAccessToken(), 'refreshed access');
  assert.equal(disk.content.refreshToken, 'refreshed');
  assert.equal(disk.content.organizationId, 'o1');
});

test('does not begin a session that cannot be stored', async () => {
  const { session, disk, opened, revoked } = start({ locked: true });
  await assert.rejects(session.startLogin(), AuthStoreError);
  assert.deepEqual(opened, []);

  disk.locked = false;
  const { completed } = await session.startLogin();
  disk.locked = true;
  assert.equal((await completed).kind, 'not-stored');
  assert.deepEqual(revoked, ['bound']);
  assert.deepEqual(session.getState(), NO_SESSION);
});

test('signs the user in without the browser if only the keychain was locked', async () => {
  const { session, disk, opened } = start({ stored: STORED, locked: true });
  const states: string[] = [];
  session.subscribe(({ status }) => states.push(status));
  disk.locked = false;
  const { completed } = await session.startLogin();
  assert.deepEqual(await completed, { kind: 'restored' });
  // After a "signed-out" state in between, listeners would have deleted the user's data.
  assert.deepEqual([opened, states], [[], ['signed-in']]);
});

test('ends a session whose file has disappeared', async () => {
  const { session, disk } = start({ stored: STORED });
  disk.content = {};
  assert.equal(await session.getAccessToken(), null);
  assert.deepEqual(session.getState(), NO_SESSION);
});

test('stores a confirmed workspace, and reports it once', () => {
  const { session, disk } = start({ stored: STORED });
  const slugs: unknown[] = [];
  session.subscribe(() => {
    throw new Error('a broken listener');
  });
  session.subscribe((state) => slugs.push(state.status === 'signed-in' && state.workspaceSlug));
  session.rememberWorkspace('w', 'W');
  session.rememberWorkspace('w2', 'W2');
  session.rememberWorkspace('w2', 'W2');
  assert.deepEqual(slugs, ['w2']);
  assert.equal(disk.content.workspaceName, 'W2');
});
