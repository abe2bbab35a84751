import type { Log } from '../common/log.ts';
import type { Wait } from '../common/wait.ts';
import type {
  AuthClient,
  AuthOrganization,
  AuthUserInfo,
  DesktopLoginFlow,
  DesktopLoginPoll,
  TokenSet,
} from './auth-client.ts';
import { describeAuthFailure, isInvalidGrant, isOrvaneAuthError } from './auth-error.ts';
import type { AuthRecord } from './auth-store.ts';
import type { LoginOutcome, SessionUser } from './session.ts';

/** A sign-in that the user completes in the browser. */
export interface BrowserLogin {
  readonly client: AuthClient;
  readonly flow: DesktopLoginFlow;
  readonly codeVerifier: string;
  readonly deadline: number;
  /**
   * Aborts when the sign-in is cancelled or a newer one begins. Responses may still arrive later.
   */
  readonly signal: AbortSignal;
  /** Revokes a refresh token that is no longer needed. Does not wait for the server. */
  readonly discard: (refreshToken: string) => void;
  readonly now: () => number;
  readonly wait: Wait;
  readonly log: Log;
}

/** Contains every member, so that the store keeps nothing of an earlier session. */
export type NewSession = Required<AuthRecord> & Tokens;
type Tokens = Required<Pick<AuthRecord, 'accessTokenExpiresAt'>> & {
  readonly accessToken: string;
  readonly refreshToken: string;
};

/** A step of the sign-in resolves to what the next step needs, or to the reason why it ended. */
type Step<Result> = Promise<Result | NotSignedIn>;
type NotSignedIn = Exclude<LoginOutcome, { readonly kind: 'signed-in' }>;
type Ready = Extract<DesktopLoginPoll, { readonly status: 'ready' }>;

const MIN_POLL_INTERVAL_MS = 1000;
const MAX_POLL_INTERVAL_MS = 60_000;
const SLOW_DOWN_STEP_MS = 5000;

const CANCELLED: NotSignedIn = { kind: 'cancelled' };

/**
 * Waits for the user to sign in in the browser, and gets the tokens for their only organization.
 * Stores nothing. Revokes all tokens unless it returns a session.
 */
export async function completeLogin(
  login: BrowserLogin,
): Step<{ readonly kind: 'session'; readonly session: NewSession }> {
  const browser = await waitForBrowser(login);
  if (browser.kind !== 'ready') return browser;
  const redeemed = await redeemCode(login, browser.poll);
  if (redeemed.kind !== 'redeemed') return redeemed;
  const bound = await bindOrganization(login, redeemed.tokens);
  if (bound.kind !== 'bound') return bound;
  const tokens = storedTokens(bound.tokens, login.now());
  const session = {
    ...tokens,
    user: await readUser(login, tokens.accessToken),
    organizationId: bound.organization.id,
    organizationName: bound.organization.name ?? undefined,
    workspaceSlug: undefined,
    workspaceName: undefined,
  };
  return { kind: 'session', session };
}

export function storedTokens(tokens: TokenSet, now: number): Tokens {
  const { accessToken, refreshToken, expiresIn } = tokens;
  return { accessToken, refreshToken, accessTokenExpiresAt: now + expiresIn * 1000 };
}

async function waitForBrowser(
  login: BrowserLogin,
): Step<{ readonly kind: 'ready'; readonly poll: Ready }> {
  const { client, flow, deadline, signal, now, wait, log } = login;
  const { flowId, pollToken } = flow;
  let interval = Math.max(MIN_POLL_INTERVAL_MS, flow.pollIntervalSec * 1000);
  let failing = false;
  while (now() < deadline) {
    await wait(Math.min(interval, deadline - now()), signal);
    if (signal.aborted) return CANCELLED;
    if (now() >= deadline) break;

    let poll: DesktopLoginPoll;
    try {
      poll = await client.pollDesktopLogin({ flowId, pollToken, signal });
    } catch (error) {
      if (signal.aborted) return CANCELLED;
      const failure = describeAuthFailure(error);
      if (!isTransientPollFailure(error)) {
        log(`polling the sign-in was refused (${failure.code})`);
        return { kind: 'failed', ...failure };
      }
      if (!failing) log(`polling the sign-in failed (${failure.code}); retrying quietly`);
      failing = true;
      continue;
    }
    if (signal.aborted) return CANCELLED;
    if (failing) log('polling the sign-in recovered');
    failing = false;

    if (poll.status === 'slow_down') {
      interval = Math.min(MAX_POLL_INTERVAL_MS, interval + SLOW_DOWN_STEP_MS);
      log(`orvane-auth asked to slow down; polling every ${interval}ms`);
    } else if (poll.status === 'ready') {
      log('the browser finished the sign-in; redeeming the code');
      return { kind: 'ready', poll };
    } else if (poll.status !== 'pending') {
      return describeUnfinished(poll, log);
    }
  }
  log('stopped waiting for the browser: the sign-in timed out');
  return { kind: 'incomplete', reason: 'timeout' };
}

const FLOW_ENDINGS = {
  expired: { reason: 'expired', line: 'the sign-in flow expired on the server' },
  consumed: { reason: 'consumed', line: 'the sign-in flow had already been claimed' },
  invalid_flow: { reason: 'invalid-flow', line: 'orvane-auth does not know this sign-in flow' },
} as const;

function describeUnfinished(
  poll: Exclude<DesktopLoginPoll, { readonly status: 'pending' | 'slow_down' | 'ready' }>,
  log: Log,
): NotSignedIn {
  if (poll.status === 'denied') {
    log(`the sign-in was denied (${poll.error})`);
    return { kind: 'incomplete', reason: 'denied', detail: poll.error };
  }
  const { reason, line } = FLOW_ENDINGS[poll.status];
  log(line);
  return { kind: 'incomplete', reason };
}

/**
 * Returns true if another poll may succeed: no response, a busy or broken server, or a response
 * from something other than the auth server.
 */
function isTransientPollFailure(error: unknown): boolean {
  if (!isOrvaneAuthError(error)) return false;
  const { status, code } = error;
  if (code === 'client_not_configured' || code === 'invalid_flow_state') return false;
  return code === 'invalid_response' || [0, 408, 429].includes(status) || status >= 500;
}

async function redeemCode(
  { client, codeVerifier, signal, log }: BrowserLogin,
  { code, redirectUri }: Ready,
): Step<{ readonly kind: 'redeemed'; readonly tokens: TokenSet }> {
  try {
    const tokens = await client.exchangeCode({ code, redirectUri, codeVerifier, signal });
    return { kind: 'redeemed', tokens };
  } catch (error) {
    if (signal.aborted) {
      log('token exchange stopped: the sign-in was cancelled');
      return CANCELLED;
    }
    if (isInvalidGrant(error)) {
      log('the polled code was refused at /oauth/token');
      return { kind: 'incomplete', reason: 'code-rejected' };
    }
    const failure = describeAuthFailure(error);
    log(`token exchange failed (${failure.code})`);
    return { kind: 'failed', ...failure };
  }
}

/**
 * Binds the session to the user's organization. There must be exactly one, because the app never
 * chooses.
 */
async function bindOrganization(
  login: BrowserLogin,
  { accessToken, refreshToken }: TokenSet,
): Step<{
  readonly kind: 'bound';
  readonly tokens: TokenSet;
  readonly organization: AuthOrganization;
}> {
  const { client, signal, discard, log } = login;
  let latestToken = refreshToken;
  try {
    signal.throwIfAborted();
    const organizations = await client.listOrganizations({ accessToken, signal });
    signal.throwIfAborted();
    const [organization, ...others] = organizations;
    if (organization && others.length === 0) {
      const organizationId = organization.id;
      const request = { accessToken, refreshToken, organizationId, signal };
      const tokens = await client.switchOrganization(request);
      latestToken = tokens.refreshToken;
      signal.throwIfAborted();
      return { kind: 'bound', tokens, organization };
    }
    discard(latestToken);
    if (!organization) {
      log('signed in, but the account belongs to no organization');
      return { kind: 'no-organization' };
    }
    const count = organizations.length;
    log(`signed in, but the account belongs to ${count} organizations; not choosing one`);
    return { kind: 'multiple-organizations', count };
  } catch (error) {
    discard(latestToken);
    if (signal.aborted) {
      log('binding the organization stopped: the sign-in was cancelled');
      return CANCELLED;
    }
    const failure = describeAuthFailure(error);
    log(`binding the organization failed (${failure.code})`);
    return { kind: 'failed', ...failure };
  }
}

/** Returns undefined if the server cannot name the user now. They are signed in anyway. */
export async function readUser(
  {
    client,
    signal,
    log,
  }: Pick<BrowserLogin, 'client' | 'log'> & Partial<Pick<BrowserLogin, 'signal'>>,
  accessToken: string,
): Promise<SessionUser | undefined> {
  try {
    return toUser(await client.getUserInfo({ accessToken, signal }));
  } catch (error) {
    log(`userinfo unavailable after sign-in (${describeAuthFailure(error).code})`);
    return undefined;
  }
}

function toUser({ sub, email, name, firstName, lastName }: AuthUserInfo): SessionUser {
  const fullName = [firstName, lastName].filter((part) => part !== null).join(' ');
  return { id: sub, email: email ?? undefined, displayName: name ?? (fullName || undefined) };
}
