import type { BackgroundWork } from '../common/background-work.ts';
import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import { createCodeChallenge, createCodeVerifier } from '../common/pkce.ts';
import { redact } from '../common/redact.ts';
import { wait as realWait, type Wait } from '../common/wait.ts';
import type { AuthClient, DesktopLoginFlow, TokenSet } from './auth-client.ts';
import { describeAuthFailure, isRefreshRejected } from './auth-error.ts';
import type { AuthRecord, AuthStore } from './auth-store.ts';
import { completeLogin, type NewSession, readUser, storedTokens } from './browser-login.ts';
import type {
  LoginAttempt,
  LoginOutcome,
  SessionManager,
  SessionState,
  SignedOutReason,
} from './session.ts';
import { createSessionRecord } from './session-record.ts';
import { createSessionState, type NextSessionState } from './session-state.ts';

export interface SessionManagerOptions {
  readonly client: AuthClient;
  readonly store: AuthStore;
  /** Opens a web address in the system browser. */
  readonly openExternal?: (address: string) => Promise<void>;
  /**
   * Gets work that must finish before the app quits: a renewal may already have invalidated the
   * stored token, or the server may not know yet that the user has signed out.
   */
  readonly track: BackgroundWork['track'];
  readonly log: Log;
  readonly now?: () => number;
  readonly wait?: Wait;
}

/** Remaining lifetime at which an access token is renewed before it is sent. */
const REFRESH_SKEW_MS = 60_000;
const RENEWAL_TIMEOUT_MS = 20_000;
const LOGIN_TIMEOUT_MS = 15 * 60_000;
/**
 * Minimum time between two requests for the user's profile. Otherwise, every request for a token
 * would send one.
 */
const PROFILE_INTERVAL_MS = 60_000;

/**
 * Creates the session manager. A session begins and ends synchronously, for all callers at once.
 * Code that waits for the network checks afterwards whether its sign-in or session is still the
 * current one. If not, it revokes the tokens that it got, and changes nothing.
 */
export function createSessionManager(options: SessionManagerOptions): SessionManager {
  const { client, openExternal, track, now = Date.now, wait = realWait } = options;
  const log = (line: string) => options.log(redact(line));
  const record = createSessionRecord(options.store, log);
  const current = createSessionState((error) =>
    log(`session listener failed: ${describeError(error)}`),
  );

  /** Increases whenever a session begins or ends. */
  let generation = 0;
  let renewal: Renewal | undefined;
  let newestLogin: Login | undefined;
  let nextProfileAt = Number.NEGATIVE_INFINITY;

  function beginSession(session: NewSession): void {
    record.replace(session);
    generation += 1;
    current.set(signedIn(session));
  }

  /** Returns the error if the stored session could not be deleted. */
  function endSession(reason: SignedOutReason): unknown {
    generation += 1;
    let failure: unknown;
    try {
      record.clear();
    } catch (error) {
      failure = error;
      log(`the stored session could not be deleted (${describeError(error)})`);
    }
    current.set({ status: 'signed-out', reason });
    return failure;
  }

  function restore(): SessionState {
    const stored = record.read();
    const { refreshToken, organizationId } = stored;
    if (refreshToken && organizationId) current.set(signedIn(stored));
    else if (refreshToken) endSession('organization-required');
    else if (stored.accessToken || stored.user || stored.workspaceSlug || stored.workspaceName) {
      endSession('no-session');
    }
    return current.get();
  }

  async function startLogin(): Promise<LoginAttempt> {
    const previous = cancelLogin();
    const abort = new AbortController();
    const login: Login = { abort, completed: undefined };
    newestLogin = login;
    await previous;
    const finished = (outcome: LoginOutcome, authorizeUrl = ''): LoginAttempt => {
      handleLoginEnd(login);
      const browserOpened = Promise.resolve(true);
      return { authorizeUrl, expiresAt: now(), browserOpened, completed: Promise.resolve(outcome) };
    };

    const { signal } = abort;
    const codeVerifier = createCodeVerifier();
    const codeChallenge = createCodeChallenge(codeVerifier);
    let flow: DesktopLoginFlow;
    try {
      options.store.unlock();
      const state = current.get();
      const foundNone = state.status === 'signed-out' && state.reason === 'no-session';
      if (foundNone && restore().status === 'signed-in') return finished({ kind: 'restored' });
      if (!openExternal) throw new Error('This build cannot open a browser to sign in');
      flow = await client.startDesktopLogin({ codeChallenge, signal });
    } catch (error) {
      if (signal.aborted) return finished({ kind: 'cancelled' });
      handleLoginEnd(login);
      throw error;
    }
    const { authorizeUrl } = flow;
    if (signal.aborted) return finished({ kind: 'cancelled' }, authorizeUrl);

    const expiresAt = deadlineOf(flow, now());
    current.set({ status: 'awaiting-browser', authorizeUrl, expiresAt });
    log(
      `desktop login flow started; waiting for the browser (polling every ${flow.pollIntervalSec}s)`,
    );
    login.completed = settleLogin(login, flow, codeVerifier, expiresAt);
    const browserOpened = openExternal(authorizeUrl).then(
      () => true,
      (error) => {
        log(`could not open the browser (${describeError(error)}); still waiting`);
        return false;
      },
    );
    return { authorizeUrl, expiresAt, browserOpened, completed: login.completed };
  }

  async function settleLogin(
    login: Login,
    flow: DesktopLoginFlow,
    codeVerifier: string,
    deadline: number,
  ): Promise<LoginOutcome> {
    const { signal } = login.abort;
    try {
      const steps = { client, flow, codeVerifier, deadline, signal, discard, now, wait, log };
      const result = await completeLogin(steps);
      if (result.kind !== 'session') return result;
      const { session } = result;
      if (signal.aborted) {
        discard(session.refreshToken);
        return { kind: 'cancelled' };
      }
      try {
        beginSession(session);
      } catch (error) {
        discard(session.refreshToken);
        return { kind: 'not-stored', message: describeError(error) };
      }
      return { kind: 'signed-in', user: session.user };
    } catch (error) {
      return { kind: 'failed', ...describeAuthFailure(error) };
    } finally {
      handleLoginEnd(login);
    }
  }

  /** Resets the state after a sign-in, unless a newer one has begun. */
  function handleLoginEnd(login: Login): void {
    if (newestLogin !== login) return;
    newestLogin = undefined;
    if (current.get().status === 'awaiting-browser') {
      current.set({ status: 'signed-out', reason: 'no-session' });
    }
  }

  async function cancelLogin(): Promise<void> {
    newestLogin?.abort.abort();
    await newestLogin?.completed;
  }

  /**
   * Returns the stored session of the signed-in user. If it has disappeared from the disk, the
   * session ends.
   */
  function liveSession(): (AuthRecord & { readonly refreshToken: string }) | undefined {
    if (current.get().status !== 'signed-in') return undefined;
    const stored = record.read();
    const { refreshToken } = stored;
    if (refreshToken) return { ...stored, refreshToken };
    endSession('no-session');
    return undefined;
  }

  async function getAccessToken(): Promise<string | null> {
    const session = liveSession();
    if (!session) return null;
    const { accessToken, accessTokenExpiresAt = 0, refreshToken, user } = session;
    const fresh = now() < accessTokenExpiresAt - REFRESH_SKEW_MS;
    const token = accessToken && fresh ? accessToken : await renewOnce(refreshToken);
    if (token && !user) void fetchUser(token);
    return token;
  }

  /**
   * Asks for the user again if the server could not name them during sign-in. Connectors, databases
   * and rules need the user's id.
   */
  async function fetchUser(accessToken: string): Promise<void> {
    if (now() < nextProfileAt) return;
    nextProfileAt = now() + PROFILE_INTERVAL_MS;
    const startGeneration = generation;
    const user = await readUser({ client, log }, accessToken);
    if (!user || generation !== startGeneration) return;
    record.change({ user });
    current.set(signedIn(record.read()));
  }

  /**
   * Renews the access token. All callers share one running renewal, but never that of another
   * session.
   */
  function renewOnce(refreshToken: string): Promise<string | null> {
    if (renewal?.generation !== generation) {
      const renewed = track(renew(refreshToken)).finally(() => {
        if (renewal?.token === token) renewal = undefined;
      });
      const token = withStoredToken(renewed);
      renewal = { generation, token };
    }
    return renewal.token;
  }

  /** Returns the stored token after a timeout. The new one is still used when it arrives. */
  async function withStoredToken(renewed: Promise<string | null>): Promise<string | null> {
    const startGeneration = generation;
    const { promise: stored, resolve } = Promise.withResolvers<string | null>();
    const timer = setTimeout(() => {
      log('refresh deferred (timeout); keeping the stored session');
      resolve(generation === startGeneration ? (record.read().accessToken ?? null) : null);
    }, RENEWAL_TIMEOUT_MS);
    try {
      return await Promise.race([renewed, stored]);
    } finally {
      clearTimeout(timer);
    }
  }

  async function renew(refreshToken: string): Promise<string | null> {
    const startGeneration = generation;
    let tokens: TokenSet;
    try {
      tokens = await client.refresh({ refreshToken });
    } catch (error) {
      if (generation !== startGeneration) return null;
      const { code } = describeAuthFailure(error);
      if (isRefreshRejected(error)) {
        log(`orvane-auth refused the refresh token (${error.status} ${code}); signing out`);
        endSession('session-expired');
        return null;
      }
      log(`refresh deferred (${code}); keeping the stored session`);
      return record.read().accessToken ?? null;
    }
    if (generation !== startGeneration) {
      discard(tokens.refreshToken);
      return null;
    }
    record.change(storedTokens(tokens, now()));
    log('refreshed the access token');
    return tokens.accessToken;
  }

  /** Does not wait for the server. */
  function revoke(refreshToken: string, describeFailure: (code: string) => string): void {
    const revoked = client.revoke({ refreshToken });
    void track(revoked.catch((error) => log(describeFailure(describeAuthFailure(error).code))));
  }

  function discard(refreshToken: string): void {
    revoke(refreshToken, (code) => `revoke of the unbound session failed (${code})`);
  }

  return Object.freeze<SessionManager>({
    getState: current.get,
    isUnreadable: () => current.get().status !== 'signed-in' && options.store.read() === undefined,
    getOrganizationId() {
      return current.get().status === 'signed-in' ? (record.read().organizationId ?? null) : null;
    },
    subscribe: current.subscribe,
    restore,
    startLogin,
    cancelLogin,
    getAccessToken,
    async refreshAccessToken() {
      const session = liveSession();
      return session ? renewOnce(session.refreshToken) : null;
    },

    rememberWorkspace(workspaceSlug, workspaceName) {
      const state = current.get();
      if (state.status !== 'signed-in') return;
      const stored = record.read();
      if (stored.workspaceSlug !== workspaceSlug || stored.workspaceName !== workspaceName) {
        record.change({ workspaceSlug, workspaceName });
      }
      current.set({ ...state, workspaceSlug, workspaceName });
    },

    beginSignOut: current.beginSignOut,
    async signOut() {
      const cancelled = cancelLogin();
      const { refreshToken } = record.read();
      if (refreshToken) {
        revoke(refreshToken, (code) => `revoke failed (${code}); clearing local state anyway`);
      }
      const failure = endSession('signed-out');
      await cancelled;
      if (failure) throw failure;
    },
  });
}

interface Login {
  readonly abort: AbortController;
  /** Undefined until the browser can be opened. */
  completed: Promise<LoginOutcome> | undefined;
}

interface Renewal {
  readonly generation: number;
  readonly token: Promise<string | null>;
}

/**
 * Returns when to stop waiting for the browser. If the flow seems to have expired already, the
 * clock of this computer is wrong, and the server will end the flow in time.
 */
function deadlineOf({ expiresAt }: DesktopLoginFlow, now: number): number {
  const longest = now + LOGIN_TIMEOUT_MS;
  return expiresAt !== undefined && expiresAt > now ? Math.min(expiresAt, longest) : longest;
}

function signedIn(record: AuthRecord): NextSessionState {
  const { user, workspaceSlug, workspaceName, organizationName } = record;
  return { status: 'signed-in', user, workspaceSlug, workspaceName, organizationName };
}
