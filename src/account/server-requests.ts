import { withoutTrailingSlashes } from '../common/environment.ts';
import { errorCode } from '../common/errors.ts';
import { parseJsonObject } from '../common/records.ts';
import type { NetworkRequest } from '../platform/platform.ts';
import type { SessionManager } from './session.ts';

export const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

/** What it takes to ask the app server in the name of whoever is signed in. */
export interface AppServerAccess {
  readonly appOrigin: string;
  readonly session: Pick<SessionManager, 'getState' | 'getAccessToken' | 'refreshAccessToken'>;
  readonly request: NetworkRequest;
}

export interface AppServerRequest {
  readonly method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Part by part, ids among them: ["channels", id, "messages"]. */
  readonly path: readonly string[];
  readonly query?: QueryParameters;
  /** Sent as JSON, or as the form that it is. */
  readonly body?: Readonly<Record<string, unknown>> | FormData;
  /** The path is not one of the workspace. */
  readonly outsideWorkspace?: boolean;
  /** For each of at most two requests. */
  readonly timeoutMs?: number | undefined;
  /** Of the answer, when it may be longer than 32 MiB. */
  readonly maxBytes?: number;
  readonly signal?: AbortSignal;
  /** Whether the caller still wants the answer. Else, as after a sign-out, there is none. */
  readonly alive?: () => boolean;
  /** Whether a refused token is renewed, and the request sent again. */
  readonly renewsToken?: boolean;
}

export type AppServerResponse =
  /** Nobody is, or somebody else, or the answer is not wanted any more. */
  | { readonly kind: 'signed-out' }
  | { readonly kind: 'unreachable' | 'timeout'; readonly cause: unknown }
  | {
      readonly kind: 'answered';
      readonly status: number;
      /** The status is one of success. */
      readonly ok: boolean;
      /** Null when there is none, or it is no JSON object. */
      readonly body: Readonly<Record<string, unknown>> | null;
    };

/**
 * Asks the app server for JSON in the signed-in person's workspace. Never fails. An id that no address
 * can hold is answered as one that the server does not know.
 */
export async function askAppServer(
  { appOrigin, session, request }: AppServerAccess,
  asked: AppServerRequest,
): Promise<AppServerResponse> {
  const { method = 'GET', body, timeoutMs, maxBytes, signal, renewsToken = true } = asked;
  const scope = authorizedScope(session, appOrigin, asked.alive);
  if (!scope) return { kind: 'signed-out' };
  const path = encodePath(asked.path, asked.query);
  if (path === undefined) {
    return { kind: 'answered', status: 404, ok: false, body: { error: 'not_found' } };
  }
  const url = asked.outsideWorkspace ? endpoint(appOrigin, path) : scope.url(path);
  const bounded = { request, url, method, timeoutMs, maxBytes, signal };
  try {
    const content = body instanceof FormData ? { form: await encode(body) } : { body };
    const result = await sendAuthorized({
      session,
      stillCurrent: scope.stillCurrent,
      send: (accessToken) => sendBounded({ ...bounded, ...content, accessToken }),
      unauthorized: (answer) => renewsToken && answer.kind === 'answered' && answer.status === 401,
    });
    if (result.kind === 'signed-out') return result;
    const { answer } = result;
    if (answer.kind !== 'answered') return { kind: answer.kind, cause: answer.cause };
    const { status } = answer;
    const ok = status >= 200 && status <= 299;
    return { kind: 'answered', status, ok, body: parseJsonObject(answer.body) };
  } catch (cause) {
    // No token could be had.
    return { kind: 'unreachable', cause };
  }
}

async function encode(form: FormData): Promise<EncodedForm> {
  const response = new Response(form);
  return { type: response.headers.get('content-type') ?? '', bytes: await response.bytes() };
}

/** Those that are undefined are left out. */
export type QueryParameters = Readonly<Record<string, string | number | undefined>>;

/**
 * The path of an address, each part encoded. Nothing when one of them cannot be written, or would lead
 * elsewhere: by "..", a request to delete an entry would go to the list of them.
 */
export function encodePath(
  parts: readonly string[],
  query: QueryParameters = {},
): string | undefined {
  const leadsAway = (part: string) => ['', '.', '..'].includes(part) || !part.isWellFormed();
  if (parts.some(leadsAway)) return undefined;
  const path = parts.map((part) => `/${encodeURIComponent(part)}`).join('');
  const search = new URLSearchParams();
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined) search.append(name, String(value));
  }
  return search.size > 0 ? `${path}?${search}` : path;
}

export interface BoundedRequest {
  readonly request: NetworkRequest;
  readonly url: string;
  readonly method: string;
  readonly timeoutMs?: number | undefined;
  readonly accessToken?: string | undefined;
  /** Sent as JSON. */
  readonly body?: Readonly<Record<string, unknown>> | readonly unknown[] | undefined;
  /** Sent in place of it. */
  readonly form?: EncodedForm;
  /** Of the answer, when it may be longer than 32 MiB. */
  readonly maxBytes?: number | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** With the boundary between its fields, which stands in its type as well. */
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
  /** No connection, or the caller's own abort. */
  | {
      readonly kind: 'unreachable';
      readonly reason: string;
      readonly cause: unknown;
      readonly durationMs: number;
    };

export function endpoint(origin: string, path: string): string {
  return `${withoutTrailingSlashes(origin)}${path}`;
}

/** One request of JSON for JSON. The time-out also covers the reading of the body. */
export async function sendBounded(options: BoundedRequest): Promise<BoundedAnswer> {
  const { request, url, method, timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS } = options;
  const { accessToken, body, maxBytes, signal } = options;
  const json = body && { type: 'application/json', bytes: JSON.stringify(body) };
  const content = options.form ?? json;
  const controller = new AbortController();
  const abort = () => controller.abort();
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    abort();
  }, timeoutMs);
  signal?.addEventListener('abort', abort);
  if (signal?.aborted) abort();

  const startedAt = Date.now();
  const durationMs = () => Date.now() - startedAt;
  try {
    const response = await request(url, {
      method,
      signal: controller.signal,
      maxBytes,
      headers: {
        accept: 'application/json',
        ...(content && { 'content-type': content.type }),
        ...(accessToken && { authorization: `Bearer ${accessToken}` }),
      },
      ...(content && { body: content.bytes }),
    });
    const text = await response.text();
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

/** The app server as one person sees it in one workspace. */
export interface AuthorizedScope {
  readonly slug: string;
  /** The address of a path that begins with "/". */
  url(path: string): string;
  /** False from the moment when that person or that workspace is no longer signed in. */
  stillCurrent(): boolean;
}

/** Nothing while nobody is signed in, or the workspace is not known yet. */
export function authorizedScope(
  session: Pick<SessionManager, 'getState'>,
  appOrigin: string,
  alive: () => boolean = () => true,
): AuthorizedScope | null {
  const state = session.getState();
  if (state.status !== 'signed-in' || !state.workspaceSlug) return null;
  const slug = state.workspaceSlug;
  const root = encodePath(['s', slug, 'api']);
  if (root === undefined) return null;
  const userId = state.user?.id;
  return Object.freeze({
    slug,
    url: (path: string) => endpoint(appOrigin, root + path),
    stillCurrent() {
      const now = session.getState();
      return (
        alive() &&
        now.status === 'signed-in' &&
        now.workspaceSlug === slug &&
        now.user?.id === userId
      );
    },
  });
}

export interface AuthorizedExchange<Answer> {
  readonly session: Pick<SessionManager, 'getAccessToken' | 'refreshAccessToken'>;
  readonly stillCurrent: () => boolean;
  readonly send: (accessToken: string) => Promise<Answer>;
  /** Whether the server refused the token. */
  readonly unauthorized: (answer: Answer) => boolean;
  /** Frees an answer that nobody will read. */
  readonly release?: (answer: Answer) => void;
}

export type AuthorizedResult<Answer> =
  { readonly kind: 'signed-out' } | { readonly kind: 'answered'; readonly answer: Answer };

/** Sends with the person's token, and once more with a new one when the server refuses it. */
export async function sendAuthorized<Answer>(
  exchange: AuthorizedExchange<Answer>,
): Promise<AuthorizedResult<Answer>> {
  const { session, stillCurrent, send, unauthorized, release } = exchange;
  const token = await session.getAccessToken();
  if (!token || !stillCurrent()) return { kind: 'signed-out' };
  let answer = await send(token);
  if (unauthorized(answer)) {
    release?.(answer);
    const renewed = await session.refreshAccessToken();
    if (!renewed || !stillCurrent()) return { kind: 'signed-out' };
    answer = await send(renewed);
  }
  if (stillCurrent()) return { kind: 'answered', answer };
  release?.(answer);
  return { kind: 'signed-out' };
}
