/**
 * Returns true if the app server itself has refused the request. A response without a JSON object
 * comes from something in between, such as a company's web filter or a hotel's sign-in page. Treat
 * it like a server that cannot be reached.
 */
export function isServerRefusal(response: {
  readonly status: number;
  /** Null if the response is not a JSON object. */
  readonly body: object | null;
}): boolean {
  const { status, body } = response;
  return status >= 400 && status <= 499 && body !== null;
}
