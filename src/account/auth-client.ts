import type { Environment } from '../common/environment.ts';
import type { Log } from '../common/log.ts';
import { CODE_CHALLENGE_METHOD } from '../common/pkce.ts';
import { isFiniteNumber, isRecord, nonEmptyText, parseJsonObject } from '../common/records.ts';
import { redact } from '../common/redact.ts';
import type { NetworkFetch } from '../platform/platform.ts';
import { OrvaneAuthError } from './auth-error.ts';
import { type BoundedRequest, joinUrl, sendBounded } from './server-requests.ts';

/**
 * Client of the auth server. Each operation returns its parsed result or throws an
 * `OrvaneAuthError`. The error's code comes from the server, or is one of: "timeout",
 * "network_error", "invalid_response" (fields are missing, or the error is not from the auth
 * server), "invalid_flow_state", "client_not_configured".
 */
export interface AuthClient {
  startDesktopLogin(
    options: { readonly codeChallenge: string } & Cancellation,
  ): Promise<DesktopLoginFlow>;
  pollDesktopLogin(
    options: { readonly flowId: string; readonly pollToken: string } & Cancellation,
  ): Promise<DesktopLoginPoll>;
  exchangeCode(
    options: {
      readonly code: string;
      readonly redirectUri: string;
      readonly codeVerifier: string;
    } & Cancellation,
  ): Promise<TokenSet>;
  refresh(options: { readonly refreshToken: string }): Promise<TokenSet>;
  revoke(options: { readonly refreshToken: string }): Promise<void>;
  getUserInfo(options: { readonly accessToken: string } & Cancellation): Promise<AuthUserInfo>;
  listOrganizations(
    options: { readonly accessToken: string } & Cancellation,
  ): Promise<readonly AuthOrganization[]>;
  /** Binds the session to the organization. The given tokens are no longer valid afterwards. */
  switchOrganization(
    options: {
      readonly accessToken: string;
      readonly refreshToken: string;
      readonly organizationId: string;
    } & Cancellation,
  ): Promise<TokenSet>;
}

interface Cancellation {
  readonly signal?: AbortSignal | undefined;
}

export interface DesktopLoginFlow {
  readonly flowId: string;
  /** A web page to open in the system browser. */
  readonly authorizeUrl: string;
  readonly pollToken: string;
  readonly expiresAt: number | undefined;
  readonly pollIntervalSec: number;
}

export type DesktopLoginPoll =
  | { readonly status: 'pending' }
  | { readonly status: 'slow_down' }
  | { readonly status: 'expired' | 'consumed' | 'invalid_flow' }
  | { readonly status: 'denied'; readonly error: string }
  | {
      readonly status: 'ready';
      readonly code: string;
      readonly redirectUri: string;
      readonly state: string;
    };

export interface TokenSet {
  readonly tokenType: string;
  readonly accessToken: string;
  /** In seconds. */
  readonly expiresIn: number;
  readonly refreshToken: string;
}

export interface AuthUserInfo {
  readonly sub: string;
  readonly email: string | null;
  readonly name: string | null;
  readonly firstName: string | null;
  readonly lastName: string | null;
}

export interface AuthOrganization {
  readonly id: string;
  readonly name: string | null;
  readonly role: string | null;
}

export interface AuthClientOptions {
  readonly auth: Pick<Environment['auth'], 'authOrigin' | 'clientId'>;
  readonly request: NetworkFetch;
  /** Gets a line for each request, except for successful polls. */
  readonly log: Log;
}

const FLOWS_PATH = '/oauth/desktop-login/flows';
const TOKEN_PATH = '/oauth/token';
const DEFAULT_POLL_INTERVAL_SEC = 2;
/**
 * Long, because the server invalidates the refresh token as soon as it has read the request. If the
 * response is lost, the session is lost, too.
 */
const REFRESH_TIMEOUT_MS = 60_000;

export function createOrvaneAuthClient(options: AuthClientOptions): AuthClient {
  const { auth, request } = options;
  const log = (line: string) => options.log(redact(line));

  async function send(
    method: 'GET' | 'POST',
    path: string,
    parts: Pick<BoundedRequest, 'accessToken' | 'body' | 'signal' | 'timeoutMs'>,
    logged: { readonly path: string; readonly successToo: boolean } = { path, successToo: true },
  ): Promise<AuthResponse> {
    const url = joinUrl(auth.authOrigin, path);
    const response = await sendBounded({ request, url, method, ...parts });
    const description = `${method} ${logged.path}`;
    switch (response.kind) {
      case 'answered':
        if (logged.successToo || !isSuccess(response)) {
          log(`${description} -> ${response.status} in ${response.durationMs}ms`);
        }
        return response;
      case 'timeout': {
        const time = `${response.timeoutMs}ms`;
        log(`${description} -> no answer in ${time}`);
        throw new OrvaneAuthError(
          0,
          'timeout',
          `${description} got no answer in ${time}`,
          response.cause,
        );
      }
      case 'unreachable': {
        log(`${description} -> failed (${response.reason})`);
        const message = `${description} could not reach orvane-auth`;
        throw new OrvaneAuthError(0, 'network_error', message, response.cause);
      }
    }
  }

  function clientId(): string {
    if (auth.clientId) return auth.clientId;
    const message = 'This build has no orvane-auth client id configured';
    throw new OrvaneAuthError(0, 'client_not_configured', message);
  }

  return Object.freeze<AuthClient>({
    async startDesktopLogin({ codeChallenge, signal }) {
      const body = {
        client_id: clientId(),
        code_challenge: codeChallenge,
        code_challenge_method: CODE_CHALLENGE_METHOD,
      };
      return parseFlow(await send('POST', FLOWS_PATH, { body, signal }));
    },

    async pollDesktopLogin({ flowId, pollToken, signal }) {
      const path = `${FLOWS_PATH}/${encodeURIComponent(flowId)}`;
      const logged = { path: `${FLOWS_PATH}/:flow_id`, successToo: false };
      return parsePoll(await send('GET', path, { accessToken: pollToken, signal }, logged));
    },

    async exchangeCode({ code, redirectUri, codeVerifier, signal }) {
      const grant = { grantType: 'authorization_code', clientId: clientId() };
      const body = { ...grant, code, redirectUri, codeVerifier };
      return parseTokens(await send('POST', TOKEN_PATH, { body, signal }));
    },

    async refresh({ refreshToken }) {
      const body = { grantType: 'refresh_token', clientId: clientId(), refreshToken };
      return parseTokens(await send('POST', TOKEN_PATH, { body, timeoutMs: REFRESH_TIMEOUT_MS }));
    },

    async revoke({ refreshToken }) {
      const body = { clientId: clientId(), refreshToken };
      parseSuccess(await send('POST', '/oauth/revoke', { body }));
    },

    async getUserInfo({ accessToken, signal }) {
      return parseUserInfo(await send('GET', '/oauth/userinfo', { accessToken, signal }));
    },

    async listOrganizations({ accessToken, signal }) {
      return parseOrganizations(await send('GET', '/oauth/organizations', { accessToken, signal }));
    },

    async switchOrganization({ accessToken, refreshToken, organizationId, signal }) {
      const body = { refreshToken, organizationId };
      const path = '/oauth/organizations/switch';
      return parseTokens(await send('POST', path, { accessToken, body, signal }));
    },
  });
}

interface AuthResponse {
  readonly status: number;
  readonly body: string;
}

function parseFlow(response: AuthResponse): DesktopLoginFlow {
  const members = parseSuccess(response);
  const flowId = nonEmptyText(members.flow_id);
  const authorizeUrl = nonEmptyText(members.authorize_url);
  const pollToken = nonEmptyText(members.poll_token);
  if (!flowId || !authorizeUrl || !pollToken) {
    throw invalidResponse(
      response,
      'The desktop login answer was missing its flow, URL or poll token',
    );
  }
  if (!isBrowserUrl(authorizeUrl)) {
    const message = 'The desktop login answer carried an authorize URL that is not a web page';
    throw invalidResponse(response, message);
  }
  const expiresAt = Date.parse(nonEmptyText(members.expires_at) ?? '');
  return {
    flowId,
    authorizeUrl,
    pollToken,
    expiresAt: Number.isNaN(expiresAt) ? undefined : expiresAt,
    pollIntervalSec: positiveNumber(members.poll_interval_sec) ?? DEFAULT_POLL_INTERVAL_SEC,
  };
}

/**
 * Parses the response to a poll. The state in the body counts before the HTTP status, because a
 * response 429 may say "pending".
 */
function parsePoll(response: AuthResponse): DesktopLoginPoll {
  const members = parseJsonObject(response.body) ?? {};
  const { status } = members;
  if (typeof status !== 'string') return pollWithoutState(response);
  switch (status) {
    case 'pending':
    case 'expired':
    case 'consumed':
      return { status };
    case 'denied':
      return { status, error: nonEmptyText(members.error) ?? 'access_denied' };
    case 'ready': {
      const code = nonEmptyText(members.code);
      const redirectUri = nonEmptyText(members.redirect_uri);
      const state = nonEmptyText(members.state);
      if (code && redirectUri && state) return { status, code, redirectUri, state };
    }
  }
  const message = 'The desktop login poll answered a state this build does not know';
  throw new OrvaneAuthError(response.status, 'invalid_flow_state', message);
}

function pollWithoutState(response: AuthResponse): DesktopLoginPoll {
  if (response.status === 429) return { status: 'slow_down' };
  if (isSuccess(response))
    throw invalidResponse(response, 'The desktop login poll answered with no state');
  const error = errorOf(response);
  if (error.status === 404 && error.code === 'invalid_flow') return { status: 'invalid_flow' };
  throw error;
}

function parseTokens(response: AuthResponse): TokenSet {
  const members = parseSuccess(response);
  const accessToken = nonEmptyText(members.access_token);
  const refreshToken = nonEmptyText(members.refresh_token);
  const expiresIn = positiveNumber(members.expires_in);
  if (!accessToken || !refreshToken || !expiresIn) {
    throw invalidResponse(response, 'The token response was missing a token or its lifetime');
  }
  const tokenType = nonEmptyText(members.token_type) ?? 'Bearer';
  return { tokenType, accessToken, expiresIn, refreshToken };
}

function parseUserInfo(response: AuthResponse): AuthUserInfo {
  const members = parseSuccess(response);
  const sub = nonEmptyText(members.sub);
  if (!sub) throw invalidResponse(response, 'The userinfo response carried no subject');
  return {
    sub,
    email: wireText(members.email),
    name: wireText(members.name),
    firstName: wireText(members.first_name),
    lastName: wireText(members.last_name),
  };
}

function parseOrganizations(response: AuthResponse): readonly AuthOrganization[] {
  const { organizations } = parseSuccess(response);
  if (!Array.isArray(organizations)) {
    throw invalidResponse(response, 'The organizations response carried no list');
  }
  return organizations.filter(isRecord).map((entry) => {
    const id = nonEmptyText(entry.id);
    if (!id) throw invalidResponse(response, 'An organization in the list had no id');
    return { id, name: wireText(entry.name), role: wireText(entry.role) };
  });
}

/** Returns the JSON object in a successful response, or an empty object if there is none. */
function parseSuccess(response: AuthResponse): Readonly<Record<string, unknown>> {
  if (!isSuccess(response)) throw errorOf(response);
  return parseJsonObject(response.body) ?? {};
}

/**
 * Converts a response to an error. If it lacks the auth server's error format, something between
 * here and the server may have sent it.
 */
function errorOf(response: AuthResponse): OrvaneAuthError {
  const error = parseJsonObject(response.body)?.error;
  const code = isRecord(error) ? nonEmptyText(error.code) : undefined;
  if (!isRecord(error) || !code) {
    return invalidResponse(
      response,
      `orvane-auth answered ${response.status} with no error envelope`,
    );
  }
  const message = nonEmptyText(error.message);
  return new OrvaneAuthError(response.status, code, message ? redact(message) : code);
}

function invalidResponse({ status }: AuthResponse, message: string): OrvaneAuthError {
  return new OrvaneAuthError(status, 'invalid_response', message);
}

function isSuccess({ status }: AuthResponse): boolean {
  return status >= 200 && status <= 299;
}

function wireText(value: unknown): string | null {
  return nonEmptyText(value) ?? null;
}

function positiveNumber(value: unknown): number | undefined {
  return isFiniteNumber(value) && value > 0 ? value : undefined;
}

function isBrowserUrl(text: string): boolean {
  return URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol);
}
