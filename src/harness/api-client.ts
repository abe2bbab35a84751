import type { NetworkFetch } from '../platform/index.ts';

/** What it takes to ask the running harness for something. */
export interface HarnessAccess {
  /**
   * The platform's, which asks this machine directly. The process's own follows the proxy variables of
   * a person's shell, and would hand the launch token to that proxy.
   */
  readonly fetch: NetworkFetch;
  /** Absent unless the harness is ready: nothing may be sent to whatever has its port otherwise. */
  harnessUrl(): string | undefined;
  /** The launch token. */
  authToken(): string | undefined;
}

export interface HarnessApiOptions extends HarnessAccess {
  /** For each request, with its answer's body. */
  readonly timeoutMs: number;
}

/** Posts a value as JSON to a path of the harness's API. The caller judges the answer. */
export type HarnessApi = (path: string, value: unknown) => Promise<Response>;

const HANDSHAKE_TIMEOUT_MS = 10_000;

export function createHarnessApi(options: HarnessApiOptions): HarnessApi {
  const { fetch, harnessUrl, authToken, timeoutMs } = options;
  let known: { readonly base: string; readonly cookie: string } | undefined;

  async function cookieFor(base: string): Promise<string | undefined> {
    if (known?.base === base) return known.cookie;
    const token = authToken();
    const cookie = token && (await harnessCookieHandshake({ fetch, base, token, timeoutMs }));
    if (!cookie) return undefined;
    known = { base, cookie };
    return cookie;
  }

  return async (path, value) => {
    const base = harnessUrl();
    if (base === undefined) throw new Error('Harness is not running');
    const post = (cookie: string | undefined) =>
      fetch(new URL(path, base).href, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...(cookie && { cookie }) },
        body: JSON.stringify(value),
        signal: AbortSignal.timeout(timeoutMs),
      });

    const answer = await post(await cookieFor(base));
    if (answer.status !== 401) return answer;
    await discard(answer);
    known = undefined;
    // It may have ended meanwhile, and another program have answered on its port.
    if (harnessUrl() !== base) throw new Error('Harness is not running');
    const cookie = await cookieFor(base);
    if (!cookie) throw new Error('Harness refused the launch token');
    return post(cookie);
  };
}

export interface HarnessCookieHandshakeOptions {
  readonly fetch: NetworkFetch;
  readonly base: string;
  readonly token: string;
  readonly timeoutMs?: number;
}

/** Trades the launch token for the cookie that opens the API. Nothing when the harness gives none. */
export async function harnessCookieHandshake(
  options: HarnessCookieHandshakeOptions,
): Promise<string | undefined> {
  const { fetch, base, token, timeoutMs = HANDSHAKE_TIMEOUT_MS } = options;
  const entrance = new URL('/', base);
  entrance.searchParams.set('token', token);
  const signal = AbortSignal.timeout(timeoutMs);
  // The cookie comes with a redirect to the address without the token.
  const answer = await fetch(entrance.href, { redirect: 'manual', signal });
  await discard(answer);
  return cookiePair(answer.headers.getSetCookie());
}

/** The first cookie, without its attributes. */
export function cookiePair(headers: readonly string[]): string | undefined {
  return headers.map((header) => header.split(';')[0]?.trim()).find((pair) => pair?.includes('='));
}

async function discard(answer: Response): Promise<void> {
  await answer.body?.cancel().catch(() => {});
}
