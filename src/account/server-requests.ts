import { withoutTrailingSlashes } from '../common/environment.ts';
import { errorCode } from '../common/errors.ts';
import type { NetworkRequest } from '../platform/platform.ts';
import type { SessionManager } from './session.ts';

export const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

export interface BoundedRequest {
  readonly request: NetworkRequest;
  readonly url: string;
  readonly method: string;
  readonly timeoutMs?: number | undefined;
  readonly accessToken?: string | undefined;
  /** Sent as JSON. */
  readonly body?: Readonly<Record<string, unknown>> | readonly unknown[] | undefined;
  readonly signal?: AbortSignal | undefined;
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
  const { accessToken, body, signal } = options;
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
      headers: {
        accept: 'application/json',
        ...(body && { 'content-type': 'application/json' }),
        ...(accessToken && { authorization: `Bearer ${accessToken}` }),
      },
      ...(body && { body: JSON.stringify(body) }),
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
  const userId = state.user?.id;
  return Object.freeze({
    slug,
    url: (path: string) => endpoint(appOrigin, `/s/${encodeURIComponent(slug)}/api${path}`),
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
