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
  'start-unavailable': { about: 'no sign-in can be started', on: START, answer: unavailable },
  pending: { about: 'the person takes time', on: POLL, answer: { body: { status: 'pending' } } },
  'slow-down': { about: 'the app polls too often', on: POLL, answer: { status: 429 } },
  'poll-unavailable': { about: 'the poll fails', on: POLL, answer: unavailable },
  expired: { about: 'the sign-in has expired', on: POLL, answer: { body: { status: 'expired' } } },
  consumed: { about: 'somebody else took it', on: POLL, answer: { body: { status: 'consumed' } } },
  'invalid-grant': {
    about: 'a code or refresh token is refused',
    on: TOKEN,
    answer: refusal(401, 'invalid_grant'),
  },
  'token-unavailable': { about: 'no token for now', on: TOKEN, answer: unavailable },
  'token-gateway-page': {
    about: 'something before the server refuses in HTML',
    on: TOKEN,
    answer: { status: 401, body: '<h1>Who are you?</h1>' },
  },
  'token-59-seconds': { about: 'tokens to renew at once', on: '*', answer: lasting(59) },
  'token-65-seconds': { about: 'tokens just good enough', on: '*', answer: lasting(65) },
  'profile-unavailable': { about: 'no profile', on: USER_INFO, answer: unavailable },
  'revoke-silent': { about: 'a revoke is never answered', on: REVOKE, answer: 'silence' },
  'service-not-granted': {
    about: 'the workspace has not opened its services to the person',
    on: EXCHANGE,
    answer: {
      status: 400,
      body: { error: 'invalid_request', orvane_error: 'scope_not_granted' },
    },
  },
  'service-token-70-seconds': {
    about: "services' tokens to renew soon",
    on: EXCHANGE,
    answer: lasting(70),
  },
  silent: { about: 'nothing is ever answered', on: '*', answer: 'silence' },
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
  readonly person: TestUser;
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
  function issueTokens({ person, clientId }: Session): StandInResponse {
    return {
      body: {
        access_token: issueAccessToken(person, TOKEN_LIFETIME_SECONDS),
        refresh_token: [person.id, clientId, randomUUID()].join('.'),
        expires_in: TOKEN_LIFETIME_SECONDS,
        token_type: 'Bearer',
      },
    };
  }

  function spend(refreshToken: unknown): Session | undefined {
    const [id, clientId] = String(refreshToken).split('.');
    const person = findTestUser(id);
    if (!person || !clientId || spent.has(refreshToken)) return undefined;
    spent.add(refreshToken);
    return { person, clientId };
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
    const person = flow.decision;
    flow.decision = 'consumed';
    return issueTokens({ person, clientId: flow.clientId });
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
      const person = readAccessToken(bearer);
      if (!person) return refusal(401, 'invalid_token');
      const { id, firstName, lastName } = person;
      const names = { name: fullName(person), first_name: firstName, last_name: lastName };
      return { body: { sub: id, email: emailOf(person), ...names } };
    },

    [ORGANIZATIONS]: ({ bearer }) => {
      const person = readAccessToken(bearer);
      if (!person) return refusal(401, 'invalid_token');
      const role = 'member';
      return { body: { organizations: person.organizations.map((entry) => ({ ...entry, role })) } };
    },

    [SWITCH]: ({ bearer, body }) => {
      const person = readAccessToken(bearer);
      if (!person) return refusal(401, 'invalid_token');
      if (!person.organizations.some(({ id }) => id === body.organizationId)) {
        return refusal(403, 'not_organization_member');
      }
      const session = spend(body.refreshToken);
      return session?.person === person ? issueTokens(session) : refusal(400, 'invalid_grant');
    },

    [METADATA]: ({ origin }) => ({
      body: {
        issuer: origin,
        authorization_endpoint: `${origin}/oauth/authorize`,
        token_endpoint: `${origin}/oauth/exchange`,
      },
    }),

    [EXCHANGE]: ({ body }) => {
      const person = readAccessToken(String(body.subject_token));
      if (!person) {
        return {
          status: 400,
          body: { error: 'invalid_request', orvane_error: 'subject_token_invalid' },
        };
      }
      const lifetime = TOKEN_LIFETIME_SECONDS;
      return {
        body: {
          access_token: issueAccessToken(person, lifetime, String(body.resource)),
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
      const person = findTestUser(body.person);
      flow.decision = body.decision === 'approve' && person ? person : 'denied';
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
