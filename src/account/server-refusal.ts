interface AnyResponse {
  readonly status: number;
  /** Null if the response is not a JSON object. */
  readonly body: object | null;
}

const isRefusal = ({ status }: AnyResponse) => status >= 400 && status <= 499;

/**
 * Returns true if the app server itself has refused the request. A response without a JSON object
 * comes from something in between, such as a company's web filter or a hotel's sign-in page. Treat
 * it like a server that cannot be reached.
 */
export function isServerRefusal(response: AnyResponse): boolean {
  return isRefusal(response) && response.body !== null;
}

/**
 * Returns true if something in between has responded in place of the app server. The server's own
 * proxy may refuse a request that is too large (413), so that is always believed.
 */
export function isForeignResponse(
  response: AnyResponse & { readonly ok: boolean; readonly text: string },
): boolean {
  const { ok, status, body, text } = response;
  if (body !== null) return false;
  return ok ? text !== '' : isRefusal(response) && status !== 413;
}
