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
  /** What does not go well. */
  readonly server?: Partial<AuthClient>;
  /** The server answers this request only when it is released. */
  readonly hold?: keyof AuthClient;
}

/** A restored session manager on a clock that only waiting moves. */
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

test('what is stored decides who is signed in at the start', () => {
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

test('a sign-in that ends without a session leaves nothing behind', async () => {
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

test('a new session takes over nothing from the one before it', async () => {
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

test('whoever is cancelled or signed out during a sign-in is not signed in by a late answer', async () => {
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

test('a sign-in that the server has not begun yet can be cancelled', async () => {
  const startDesktopLogin: AuthClient['startDesktopLogin'] = ({ signal }) =>
    new Promise((_, reject) => signal?.addEventListener('abort', () => reject(unavailable)));
  const { session } = start({ server: { startDesktopLogin } });
  const attempt = session.startLogin();
  await setImmediate();
  await session.cancelLogin();
  assert.deepEqual(await (await attempt).completed, { kind: 'cancelled' });
});

test('of several sign-ins only the newest counts, and the page never falls back meanwhile', async () => {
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

test('the browser is polled calmly, through slow-downs and failures, until the time is over', async () => {
  const answers = [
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
        const status = answers[next++] ?? 'pending';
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
    waits.slice(answers.length).reduce((sum, time) => sum + time),
    15 * 60 * SECOND,
  );
});

test('a sign-in ends with its flow, unless the clock here is wrong', async () => {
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

test('a token is renewed in its last minute, once for all who ask', async () => {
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

test("only a refusal in the auth server's own words ends the session", async () => {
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

test('a renewal that outlives its session touches neither the sign-out nor the next person', async () => {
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

test('a person whom the sign-in did not get to know is known as soon as the server can tell', async () => {
  let asked = 0;
  const getUserInfo = async () => {
    asked += 1;
    if (asked < 3) throw unavailable;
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
  assert.equal(asked, 2, 'a server that cannot tell is asked once a minute');
  clock.time += SECOND;
  await session.getAccessToken();
  assert.deepEqual(await known, { id: 'ben', displayName: 'Ben' });
  assert.equal(disk.content.user?.id, 'ben');
  await session.getAccessToken();
  assert.equal(asked, 3);
});

test('a new token that comes late is kept, and nobody waits for it that long', async (t) => {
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

test('an app that is quit can wait for the token that takes the place of a spent one', async () => {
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

test('nobody waits for the server to forget them, at a sign-out or a sign-in that is refused', async () => {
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

test('a locked key store costs nobody the session', async () => {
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

test('a session that cannot be stored is not begun, and none is begun in vain', async () => {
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

test('who only has to unlock their secret store is back without the browser', async () => {
  const { session, disk, opened } = start({ stored: STORED, locked: true });
  const states: string[] = [];
  session.subscribe(({ status }) => states.push(status));
  disk.locked = false;
  const { completed } = await session.startLogin();
  assert.deepEqual(await completed, { kind: 'restored' });
  // Whoever hears of another state in between takes them for gone, and deletes what is theirs.
  assert.deepEqual([opened, states], [[], ['signed-in']]);
});

test('a session whose file is gone has ended', async () => {
  const { session, disk } = start({ stored: STORED });
  disk.content = {};
  assert.equal(await session.getAccessToken(), null);
  assert.deepEqual(session.getState(), NO_SESSION);
});

test('a confirmed workspace is stored, and told once', () => {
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
