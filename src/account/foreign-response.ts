import { discardBody } from '../common/discard-body.ts';
import { readText } from '../common/limit-body.ts';

/**
 * Returns true if something in between has responded in place of one of our servers: the sign-in
 * page of a hotel's network, or a company's web filter. Only they send web pages. Any other response
 * comes from the server, even if it is empty.
 */
export async function isForeignResponse(
  status: number,
  contentType: string | null | undefined,
  /** Called only if the response may be a web page. */
  readContent: () => Promise<string>,
): Promise<boolean> {
  // The server's own proxy sends these as web pages: too large, too many requests, server errors. It
  // can also send one with 404 while the server is being updated, which must not count as "deleted".
  if (status === 413 || status === 429 || status >= 500) return false;
  // Some servers declare an empty response or a plain "Forbidden" as HTML.
  return /^text\/html\b/i.test(contentType ?? '') && /^\s*</.test(await readContent());
}

/** Resolves to the response. Rejects if something in between has sent it. */
export async function requireFromServer(response: Response): Promise<Response> {
  const { status, headers } = response;
  // A file that a colleague has saved may be a web page.
  if (headers.has('content-disposition')) return response;
  const readContent = () => readText(response.clone());
  if (!(await isForeignResponse(status, headers.get('content-type'), readContent))) return response;
  discardBody(response);
  throw new ForeignResponseError(status);
}

/**
 * Returns true for the error of a web page with status 401. The server's own proxy may have sent it
 * because it refuses the access token. If a new token does not help, something in between has.
 */
export function isForeignRefusal(error: unknown): boolean {
  return error instanceof ForeignResponseError && error.status === 401;
}

class ForeignResponseError extends Error {
  override readonly name = 'ForeignResponseError';
  readonly status: number;

  constructor(status: number) {
    super(`HTTP ${status} from another server`);
    this.status = status;
  }
}
