import { createHash, randomUUID } from 'node:crypto';
import { issueAccessToken, readAccessToken } from '../common/access-token.ts';
import {
  type Routes,
  type StandIn,
  type StandInResponse,
  startStandIn,
} from '../common/stand-in.ts';
import { emailOf, findTestUser, fullName, type TestUser } from '../common/test-users.ts';
import { signInPage, signInResultPage } from './pages.ts';

/** The auth server's stand-in. `node peers/auth-server/main.ts` starts it alone, on port 3000. */
export const AUTH_SERVER_NAME = 'orvane-auth-server';
export type AuthServer = StandIn<keyof typeof SCENARIOS>;

const TOKEN_LIFETIME_SECONDS = 3600;
const FLOW_LIFETIME_MS = 10 * 60_000;

const START = 'POST /oauth/desktop-login/flows';
const POLL = 'GET /oauth/desktop-login/flows/:flow';
const TOKEN = 'POST /oauth/token';
const REVOKE = 'POST /oauth/revoke';
const USER_INFO = 'GET /oauth/userinfo';
const ORGANIZATIONS = 'GET /oauth/organizations';
const SWITCH = 'POST /oauth/organizations/switch';
const METADATA = 'GET /.well-known/oauth-authorization-server';
/** Exchanges the app's token for a token of a service, as RFC 8693 describes. */
const EXCHANGE = 'POST /oauth/exchange';

const unavailable: StandInResponse = { status: 503, body: '<h1>Service unavailable</h1>' };
const lasting = (seconds: number) => (real: StandInResponse) => {
  const body = Object(real.body);
  return 'expires_in' in body ? { ...real, body: { ...body, expires_in: seconds } } : real;
};

const SCENARIOS = {
  'start-unavailable': { about: 'no sign-in can be started', on: START, response: unavailable },
  pending: {
    about: 'the user has not decided yet',
    on: POLL,
    response: { body: { status: 'pending' } },
  },
  'slow-down': { about: 'the app polls too often', on: POLL, response: { status: 429 } },
  'poll-unavailable': { about: 'the poll fails', on: POLL, response: unavailable },
  expired: {
    about: 'the sign-in has expired',
    on: POLL,
    response: { body: { status: 'expired' } },
  },
  consumed: {
    about: 'another client has used the flow',
    on: POLL,
    response: { body: { status: 'consumed' } },
  },
  'invalid-grant': {
    about: 'a code or refresh token is rejected',
    on: TOKEN,
    response: refusal(401, 'invalid_grant'),
  },
  'token-unavailable': { about: 'no token can be issued', on: TOKEN, response: unavailable },
  'token-gateway-page': {
    about: 'a proxy in front of the server rejects requests with HTML',
    on: TOKEN,
    response: { status: 401, body: '<h1>Who are you?</h1>' },
  },
  'token-59-seconds': {
    about: 'tokens expire in 59 seconds, so the app renews them at once',
    on: '*',
    response: lasting(59),
  },
  'token-65-seconds': {
    about: 'tokens expire in 65 seconds, which is just long enough',
    on: '*',
    response: lasting(65),
  },
  'profile-unavailable': {
    about: 'the profile cannot be read',
    on: USER_INFO,
    response: unavailable,
  },
  'revoke-silent': { about: 'a revocation gets no response', on: REVOKE, response: 'silence' },
  'service-not-granted': {
    about: 'the workspace does not allow the user to use its services',
    on: EXCHANGE,
    response: {
      status: 400,
      body: { error: 'invalid_request', orvane_error: 'scope_not_granted' },
    },
  },
  'service-token-70-seconds': {
    about: 'tokens of services expire soon',
    on: EXCHANGE,
    response: lasting(70),
  },
  silent: { about: 'no request gets a response', on: '*', response: 'silence' },
} as const;

interface Flow {
  readonly clientId: string;
  readonly codeChallenge: unknown;
  readonly pollToken: string;
  readonly code: string;
  readonly expiresAt: number;
  decision: 'pending' | 'denied' | 'consumed' | TestUser;
}

interface Session {
  readonly user: TestUser;
  readonly clientId: string;
}

export function startAuthServer({ port }: { readonly port?: number } = {}): Promise<AuthServer> {
  const flows = new Map<string, Flow>();
  /** Refresh tokens that are used or revoked. */
  const spent = new Set<unknown>();

  /**
   * The refresh token contains its session, so that a sign-in stays valid when this server
   * restarts.
   */
  function issueTokens({ user, clientId }: Session): StandInResponse {
    return {
      body: {
        access_token: issueAccessToken(user, TOKEN_LIFETIME_SECONDS),
        refresh_token: [user.id, clientId, randomUUID()].join('.'),
        expires_in: TOKEN_LIFETIME_SECONDS,
        token_type: 'Bearer',
      },
    };
  }

  function spend(refreshToken: unknown): Session | undefined {
    const [id, clientId] = String(refreshToken).split('.');
    const user = findTestUser(id);
    if (!user || !clientId || spent.has(refreshToken)) return undefined;
    spent.add(refreshToken);
    return { user, clientId };
  }

  function redeem(body: Readonly<Record<string, unknown>>, origin: string): StandInResponse {
    const flow = [...flows.values()].find(({ code }) => code === body.code);
    if (
      typeof flow?.decision !== 'object' ||
      flow.clientId !== body.clientId ||
      flow.codeChallenge !== challengeOf(body.codeVerifier) ||
      body.redirectUri !== redirectUri(origin)
    ) {
      return refusal(400, 'invalid_grant');
    }
    const user = flow.decision;
    flow.decision = 'consumed';
    return issueTokens({ user, clientId: flow.clientId });
  }

  const routes: Routes = {
    [START]: ({ body, origin }) => {
      if (body.code_challenge_method !== 'S256') return refusal(400, 'invalid_request');
      const id = randomUUID();
      const flow: Flow = {
        clientId: String(body.client_id),
        codeChallenge: body.code_challenge,
        pollToken: randomUUID(),
        code: randomUUID(),
        expiresAt: Date.now() + FLOW_LIFETIME_MS,
        decision: 'pending',
      };
      flows.set(id, flow);
      return {
        body: {
          flow_id: id,
          authorize_url: `${origin}/sign-in/${id}`,
          poll_token: flow.pollToken,
          expires_at: new Date(flow.expiresAt).toISOString(),
          poll_interval_sec: 1,
        },
      };
    },

    [POLL]: ({ parameters, bearer, origin }) => {
      const flow = flows.get(parameters.flow ?? '');
      if (!flow || flow.pollToken !== bearer) return refusal(404, 'invalid_flow');
      const { decision, code } = flow;
      if (typeof decision === 'object') {
        const ready = { status: 'ready', code, redirect_uri: redirectUri(origin) };
        return { body: { ...ready, state: randomUUID() } };
      }
      if (decision === 'pending' && flow.expiresAt < Date.now()) {
        return { body: { status: 'expired' } };
      }
      return { body: { status: decision } };
    },

    [TOKEN]: ({ body, origin }) => {
      if (body.grantType === 'authorization_code') return redeem(body, origin);
      const session = spend(body.refreshToken);
      return session && session.clientId === body.clientId
        ? issueTokens(session)
        : refusal(400, 'invalid_grant');
    },

    [REVOKE]: ({ body }) => {
      spent.add(body.refreshToken);
      return { status: 204 };
    },

    [USER_INFO]: ({ bearer }) => {
      const user = readAccessToken(bearer);
      if (!user) return refusal(401, 'invalid_token');
      const { id, firstName, lastName } = user;
      const names = { name: fullName(user), first_name: firstName, last_name: lastName };
      return { body: { sub: id, email: emailOf(user), ...names } };
    },

    [ORGANIZATIONS]: ({ bearer }) => {
      const user = readAccessToken(bearer);
      if (!user) return refusal(401, 'invalid_token');
      const role = 'member';
      return { body: { organizations: user.organizations.map((entry) => ({ ...entry, role })) } };
    },

    [SWITCH]: ({ bearer, body }) => {
      const user = readAccessToken(bearer);
      if (!user) return refusal(401, 'invalid_token');
      if (!user.organizations.some(({ id }) => id === body.organizationId)) {
        return refusal(403, 'not_organization_member');
      }
      const session = spend(body.refreshToken);
      return session?.user === user ? issueTokens(session) : refusal(400, 'invalid_grant');
    },

    [METADATA]: ({ origin }) => ({
      body: {
        issuer: origin,
        authorization_endpoint: `${origin}/oauth/authorize`,
        token_endpoint: `${origin}/oauth/exchange`,
      },
    }),

    [EXCHANGE]: ({ body }) => {
      const user = readAccessToken(String(body.subject_token));
      if (!user) {
        return {
          status: 400,
          body: { error: 'invalid_request', orvane_error: 'subject_token_invalid' },
        };
      }
      const lifetime = TOKEN_LIFETIME_SECONDS;
      return {
        body: {
          access_token: issueAccessToken(user, lifetime, String(body.resource)),
          expires_in: lifetime,
          token_type: 'Bearer',
        },
      };
    },

    'GET /sign-in/:flow': ({ parameters, headers }) => {
      const flow = flows.get(parameters.flow ?? '');
      const language = headers['accept-language'];
      return flow?.decision === 'pending'
        ? { body: signInPage(language) }
        : { status: 410, body: signInResultPage('gone', language) };
    },

    // Sent by the form of the sign-in page, and by tests.
    'POST /sign-in/:flow': ({ parameters, headers, body }) => {
      const flow = flows.get(parameters.flow ?? '');
      const language = headers['accept-language'];
      if (flow?.decision !== 'pending')
        return { status: 410, body: signInResultPage('gone', language) };
      const user = findTestUser(body.person);
      flow.decision = body.decision === 'approve' && user ? user : 'denied';
      const outcome = flow.decision === 'denied' ? 'denied' : 'approved';
      return { body: signInResultPage(outcome, language) };
    },
  };

  return startStandIn({ name: AUTH_SERVER_NAME, port, routes, scenarios: SCENARIOS });
}

function refusal(status: number, code: string): StandInResponse {
  return { status, body: { error: { code } } };
}

function redirectUri(origin: string): string {
  return `${origin}/oauth/desktop-login/complete`;
}

function challengeOf(verifier: unknown): string {
  return createHash('sha256').update(String(verifier)).digest('base64url');
}

if (import.meta.main) {
  const { origin } = await startAuthServer({ port: 3000 });
  console.log(`Auth server on ${origin}`);
}
