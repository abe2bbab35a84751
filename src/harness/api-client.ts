import { discardBody } from '../common/discard-body.ts';
import type { NetworkFetch } from '../platform/index.ts';

/** Access to the running harness. */
export interface HarnessAccess {
  /**
   * The platform's `request`, which connects to this machine directly. Node's `fetch` follows the
   * proxy variables of the user's shell, and would send the launch token to that proxy.
   */
  readonly request: NetworkFetch;
  /** Returns undefined unless the harness is ready, because another program may use its port. */
  harnessUrl(): string | undefined;
  /** Returns the launch token. */
  authToken(): string | undefined;
}

export interface HarnessApiOptions extends HarnessAccess {
  /** Timeout for each request, including its response body. */
  readonly timeoutMs: number;
}

/** Posts a value as JSON to a path of the harness's API. The caller checks the status. */
export type HarnessApi = (path: string, value: unknown) => Promise<Response>;

const HANDSHAKE_TIMEOUT_MS = 10_000;

export function createHarnessApi(options: HarnessApiOptions): HarnessApi {
  const { request, harnessUrl, authToken, timeoutMs } = options;
  let login: { readonly base: string; readonly cookie: string } | undefined;

  async function cookieFor(base: string): Promise<string | undefined> {
    if (login?.base === base) return login.cookie;
    const token = authToken();
    const cookie = token && (await harnessCookieHandshake({ request, base, token, timeoutMs }));
    if (!cookie) return undefined;
    login = { base, cookie };
    return cookie;
  }

  return async (path, value) => {
    const base = harnessUrl();
    if (base === undefined) throw new Error('Harness is not running');
    const post = (cookie: string | undefined) =>
      request(new URL(path, base).href, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...(cookie && { cookie }) },
        body: JSON.stringify(value),
        signal: AbortSignal.timeout(timeoutMs),
      });

    const response = await post(await cookieFor(base));
    if (response.status !== 401) return response;
    await discard(response);
    login = undefined;
    // The harness may have exited, and another program may have responded on its port.
    if (harnessUrl() !== base) throw new Error('Harness is not running');
    const cookie = await cookieFor(base);
    if (!cookie) throw new Error('Harness refused the launch token');
    return post(cookie);
  };
}

export interface HarnessCookieHandshakeOptions {
  readonly request: NetworkFetch;
  readonly base: string;
  readonly token: string;
  readonly timeoutMs?: number;
}

/**
 * Exchanges the launch token for the cookie that the API requires. Returns undefined if the harness
 * sends none.
 */
export async function harnessCookieHandshake(
  options: HarnessCookieHandshakeOptions,
): Promise<string | undefined> {
  const { request, base, token, timeoutMs = HANDSHAKE_TIMEOUT_MS } = options;
  const address = new URL('/', base);
  address.searchParams.set('token', token);
  const signal = AbortSignal.timeout(timeoutMs);
  // The cookie comes with a redirect to the URL without the token.
  const response = await request(address.href, { redirect: 'manual', signal });
  await discard(response);
  return cookiePair(response.headers.getSetCookie());
}

/** Returns the first cookie without its attributes. */
export function cookiePair(headers: readonly string[]): string | undefined {
  return headers.map((header) => header.split(';')[0]?.trim()).find((pair) => pair?.includes('='));
}

async function discard(response: Response): Promise<void> {
  discardBody(response);
}
