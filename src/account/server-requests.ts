import { withoutTrailingSlashes } from '../common/environment.ts';
import { errorCode } from '../common/errors.ts';
import { readText } from '../common/limit-body.ts';
import { isAllowedServerAddress, isSecureAddress } from '../common/page-address.ts';
import { isText, parseJsonObject } from '../common/records.ts';
import type { NetworkFetch } from '../platform/platform.ts';
import { isForeignRefusal, requireFromServer } from './foreign-response.ts';
import { type SessionManager, signedInState } from './session.ts';

export const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

/** Access to the app server as the signed-in user. */
export interface AppServerAccess {
  readonly appOrigin: string;
  readonly session: Pick<SessionManager, 'getState' | 'getAccessToken' | 'refreshAccessToken'>;
  readonly request: NetworkFetch;
}

export interface ApiPath {
  /** Segments of the path, which are encoded one by one: ["channels", id, "messages"]. */
  readonly path: readonly string[];
  readonly query?: QueryParameters;
  /** True if the path is not part of the workspace's API. */
  readonly outsideWorkspace?: boolean;
}

/** If one of these conditions fails, the result is "signed-out". */
export interface ResponseConditions {
  /** Workspace that the request is for. Default: the one that the user works in. */
  readonly workspaceSlug?: string;
  /** Returns false once the caller no longer wants the response. */
  readonly alive?: () => boolean;
}

export interface AppServerRequest extends ApiPath, ResponseConditions {
  readonly method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON or, if it is a form, as multipart form data. */
  readonly body?: Readonly<Record<string, unknown>> | FormData;
  /** Timeout for each attempt. There is a second one if the server refuses the access token. */
  readonly timeoutMs?: number | undefined;
  /** True for a large transfer, to limit only the time in which no data is sent or received. */
  readonly limitsSilence?: boolean | undefined;
  /** Size limit for the response. Default: 32 MiB. */
  readonly maxBytes?: number;
  readonly signal?: AbortSignal;
  /** False to return a 401 response instead of trying again with a new access token. */
  readonly renewsToken?: boolean;
}

/** Request to an address that came in a response of the app server, such as for a download. */
export interface ServerAddressRequest extends Omit<AppServerRequest, keyof ApiPath> {
  /** Gets the user's access token, so it must come from `parseServerAddress`. */
  readonly address: URL;
}

export type AppServerResponse =
  /** The user has signed out or changed, or the caller no longer wants the response. */
  | { readonly kind: 'signed-out' }
  /** There was no response in time, or something in between has responded. */
  | { readonly kind: 'unreachable' | 'timeout'; readonly cause: unknown }
  | {
      readonly kind: 'answered';
      readonly status: number;
      /** True if the status is between 200 and 299. */
      readonly ok: boolean;
      /** Null if the response is not a JSON object. */
      readonly body: Readonly<Record<string, unknown>> | null;
      readonly text: string;
    };

/**
 * Requests JSON from the app server as the signed-in user. Never rejects. If an id cannot be part of
 * a URL, the result is the same as for an unknown id.
 */
export async function askAppServer(
  { appOrigin, session, request }: AppServerAccess,
  options: AppServerRequest | ServerAddressRequest,
): Promise<AppServerResponse> {
  const { method = 'GET', body, renewsToken = true } = options;
  const { timeoutMs, limitsSilence, maxBytes } = options;
  const scope = authorizedScope(session, appOrigin, options);
  if (!scope) return { kind: 'signed-out' };
  const url = 'address' in options ? options.address.href : scope.urlOf(options);
  if (url === undefined) {
    return { kind: 'answered', status: 404, ok: false, body: { error: 'not_found' }, text: '' };
  }
  const signal = options.signal ? AbortSignal.any([scope.signal, options.signal]) : scope.signal;
  const bounded = { request, url, method, timeoutMs, limitsSilence, maxBytes, signal };
  try {
    const content = body instanceof FormData ? { form: await encode(body) } : { body };
    const result = await sendAuthorized({
      session,
      stillCurrent: scope.stillCurrent,
      send: (accessToken) => sendBounded({ ...bounded, ...content, accessToken }),
      unauthorized: (response) =>
        renewsToken &&
        (response.kind === 'answered' ? response.status === 401 : isForeignRefusal(response.cause)),
    });
    if (result.kind === 'signed-out') return result;
    const { response } = result;
    if (response.kind !== 'answered') return { kind: response.kind, cause: response.cause };
    const { status } = response;
    const ok = status >= 200 && status <= 299;
    return {
      kind: 'answered',
      status,
      ok,
      body: parseJsonObject(response.body),
      text: response.body,
    };
  } catch (cause) {
    // No access token was available.
    return scope.stillCurrent() ? { kind: 'unreachable', cause } : { kind: 'signed-out' };
  }
}

/**
 * Parses a web address from a response of the app server, for requests without the access token.
 * Returns undefined if it leads to a program on this computer.
 */
export function parseWebAddress(value: unknown, appOrigin: string): URL | undefined {
  const address = isText(value) ? URL.parse(value) : null;
  if (!address || !/^https?:$/.test(address.protocol)) return undefined;
  return isAllowedServerAddress(address, appOrigin) ? address : undefined;
}

/**
 * Parses an address from a response of the app server, for requests with the access token. Returns
 * undefined if they would reveal the token on the network or to a program on this computer.
 */
export function parseServerAddress(value: unknown, appOrigin: string): URL | undefined {
  const address = parseWebAddress(value, appOrigin);
  if (!address) return undefined;
  const isAppServer = address.origin === new URL(appOrigin).origin;
  return isAppServer || isSecureAddress(address.href) ? address : undefined;
}

async function encode(form: FormData): Promise<EncodedForm> {
  const response = new Response(form);
  return { type: response.headers.get('content-type') ?? '', bytes: await response.bytes() };
}

/** Members that are undefined are left out. */
export type QueryParameters = Readonly<Record<string, string | number | undefined>>;

/**
 * Encodes each segment of a path. Returns undefined if one of them cannot be part of a URL, or
 * would change the path: with "..", a request to delete one entry would go to the whole list.
 */
export function encodePath(
  parts: readonly string[],
  query: QueryParameters = {},
): string | undefined {
  const changesPath = (part: string) => ['', '.', '..'].includes(part) || !part.isWellFormed();
  if (parts.some(changesPath)) return undefined;
  const path = parts.map((part) => `/${encodeURIComponent(part)}`).join('');
  const search = new URLSearchParams();
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined) search.append(name, String(value));
  }
  return search.size > 0 ? `${path}?${search}` : path;
}

/**
 * Returns the URL of a workspace, or of a path in it. Returns undefined if a segment cannot be part
 * of a URL.
 */
export function workspaceUrl(
  appOrigin: string,
  slug: string,
  path: readonly string[] = [],
  query?: QueryParameters,
): string | undefined {
  const encoded = encodePath(['s', slug, ...path], query);
  return encoded === undefined ? undefined : joinUrl(appOrigin, encoded);
}

export interface BoundedRequest {
  readonly request: NetworkFetch;
  readonly url: string;
  readonly method: string;
  readonly timeoutMs?: number | undefined;
  /** True for a large transfer, to limit only the time in which no data is sent or received. */
  readonly limitsSilence?: boolean | undefined;
  readonly accessToken?: string | undefined;
  /** Sent as JSON. */
  readonly body?: Readonly<Record<string, unknown>> | readonly unknown[] | undefined;
  /** Sent instead of `body`. */
  readonly form?: EncodedForm;
  /** Size limit for the response. Default: 32 MiB. */
  readonly maxBytes?: number | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** Encoded form data. The type contains the boundary between the fields. */
interface EncodedForm {
  readonly type: string;
  readonly bytes: Uint8Array;
}

export type BoundedAnswer =
  | {
      readonly kind: 'answered';
      readonly status: number;
      readonly body: string;
      readonly durationMs: number;
    }
  | {
      readonly kind: 'timeout';
      readonly timeoutMs: number;
      readonly cause: unknown;
      readonly durationMs: number;
    }
  /** There was no connection, something in between has responded, or the caller has aborted. */
  | {
      readonly kind: 'unreachable';
      readonly reason: string;
      readonly cause: unknown;
      readonly durationMs: number;
    };

export function joinUrl(origin: string, path: string): string {
  return `${withoutTrailingSlashes(origin)}${path}`;
}

/** Sends one JSON request. The timeout includes reading the response body. Never rejects. */
export async function sendBounded(options: BoundedRequest): Promise<BoundedAnswer> {
  const { request, url, method, timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS } = options;
  const { limitsSilence = false, accessToken, body, maxBytes, signal } = options;
  const json = body && { type: 'application/json', bytes: JSON.stringify(body) };
  const content = options.form ?? json;
  const controller = new AbortController();
  const abort = () => controller.abort();
  let timedOut = false;
  const startTimer = () =>
    setTimeout(() => {
      timedOut = true;
      abort();
    }, timeoutMs);
  let timer = startTimer();
  const onProgress = () => {
    if (!limitsSilence) return;
    clearTimeout(timer);
    timer = startTimer();
  };
  signal?.addEventListener('abort', abort);
  if (signal?.aborted) abort();

  const startedAt = Date.now();
  const durationMs = () => Date.now() - startedAt;
  try {
    const received = await request(url, {
      method,
      signal: controller.signal,
      headers: {
        accept: 'application/json',
        ...(content && { 'content-type': content.type }),
        ...(accessToken && { authorization: `Bearer ${accessToken}` }),
      },
      ...(content && { body: content.bytes, onSent: onProgress }),
    });
    const response = await requireFromServer(received);
    const text = await readText(response, maxBytes, onProgress);
    return { kind: 'answered', status: response.status, body: text, durationMs: durationMs() };
  } catch (cause) {
    if (timedOut) return { kind: 'timeout', timeoutMs, cause, durationMs: durationMs() };
    const reason = cause instanceof Error ? (errorCode(cause) ?? cause.name) : 'Unknown error';
    return { kind: 'unreachable', reason, cause, durationMs: durationMs() };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

/** The app server's API for one user in one workspace. */
export interface AuthorizedScope {
  /** Returns undefined if a segment of the path cannot be part of a URL. */
  urlOf(target: ApiPath): string | undefined;
  /** Returns false once the user signs out or changes workspace, or a condition fails. */
  stillCurrent(): boolean;
  /** Aborts when the user signs out or changes workspace. */
  readonly signal: AbortSignal;
}

/** Returns null if the user is not signed in to the workspace, or the workspace is not known yet. */
export function authorizedScope(
  session: Pick<SessionManager, 'getState'>,
  appOrigin: string,
  { workspaceSlug, alive = () => true }: ResponseConditions = {},
): AuthorizedScope | null {
  const state = signedInState(session);
  if (!state?.workspaceSlug) return null;
  const { workspaceSlug: slug, signal } = state;
  if (workspaceSlug !== undefined && workspaceSlug !== slug) return null;
  return Object.freeze({
    urlOf({ path, query, outsideWorkspace }: ApiPath) {
      if (!outsideWorkspace) return workspaceUrl(appOrigin, slug, ['api', ...path], query);
      const encoded = encodePath(path, query);
      return encoded === undefined ? undefined : joinUrl(appOrigin, encoded);
    },
    stillCurrent: () => alive() && !signal.aborted,
    signal,
  });
}

export interface AuthorizedExchange<AnyResponse> {
  readonly session: Pick<SessionManager, 'getAccessToken' | 'refreshAccessToken'>;
  readonly stillCurrent: () => boolean;
  readonly send: (accessToken: string) => Promise<AnyResponse>;
  /** Returns true if the server refused the token. */
  readonly unauthorized: (response: AnyResponse) => boolean;
  /** Frees a response that will not be read. */
  readonly release?: (response: AnyResponse) => void;
}

export type AuthorizedResult<AnyResponse> =
  { readonly kind: 'signed-out' } | { readonly kind: 'answered'; readonly response: AnyResponse };

/**
 * Sends a request with the user's access token. If the server refuses it, tries once more with a
 * new one.
 */
export async function sendAuthorized<AnyResponse>(
  exchange: AuthorizedExchange<AnyResponse>,
): Promise<AuthorizedResult<AnyResponse>> {
  const { session, stillCurrent, send, unauthorized, release } = exchange;
  const token = await session.getAccessToken();
  if (!token || !stillCurrent()) return { kind: 'signed-out' };
  let response = await send(token);
  if (unauthorized(response)) {
    release?.(response);
    const renewed = await session.refreshAccessToken();
    if (!renewed || !stillCurrent()) return { kind: 'signed-out' };
    response = await send(renewed);
  }
  if (stillCurrent()) return { kind: 'answered', response };
  release?.(response);
  return { kind: 'signed-out' };
}
