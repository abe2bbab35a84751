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
  // The server's own proxy sends these as web pages: too large, too many requests, server errors.
  if (status === 413 || status === 429 || status >= 500) return false;
  // Some servers declare an empty response or a plain "Forbidden" as HTML.
  return /^text\/html\b/i.test(contentType ?? '') && /^\s*</.test(await readContent());
}

/** Resolves to the server's response. Rejects if something in between has responded. */
export async function requireFromServer(received: Promise<Response>): Promise<Response> {
  const response = await received;
  const { status, headers } = response;
  // A file that a colleague has saved may be a web page.
  if (headers.has('content-disposition')) return response;
  const readContent = () => readText(response.clone());
  if (!(await isForeignResponse(status, headers.get('content-type'), readContent))) return response;
  discardBody(response);
  throw new ForeignResponseError(`HTTP ${status} from another server`);
}

class ForeignResponseError extends Error {
  override readonly name = 'ForeignResponseError';
}
