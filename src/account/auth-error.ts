import { describeError, errorCode } from '../common/errors.ts';

/** A request to the auth server that did not do what it was for. */
export class OrvaneAuthError extends Error {
  override readonly name = 'OrvaneAuthError';
  /** Of the answer; 0 when there was none. */
  readonly status: number;
  /** The server's own, or one of the client's: see `createOrvaneAuthClient`. */
  readonly code: string;

  constructor(status: number, code: string, message: string, cause?: unknown) {
    super(message, { cause });
    this.status = status;
    this.code = code;
  }
}

export function isOrvaneAuthError(error: unknown): error is OrvaneAuthError {
  return error instanceof OrvaneAuthError;
}

export function isInvalidGrant(error: unknown): boolean {
  return isOrvaneAuthError(error) && error.status === 400 && error.code === 'invalid_grant';
}

/** The server refused the refresh token in its own words, and not a proxy before it. */
export function isRefreshRejected(error: unknown): error is OrvaneAuthError {
  return (
    isOrvaneAuthError(error) &&
    (error.status === 400 || error.status === 401) &&
    error.code !== 'invalid_response'
  );
}

/** By the clock here, the server's certificate is not valid yet, or no longer. */
export function isCertificateDateError(error: unknown): boolean {
  const reason = isOrvaneAuthError(error) ? errorCode(error.cause) : undefined;
  return reason === 'CERT_NOT_YET_VALID' || reason === 'CERT_HAS_EXPIRED';
}

/** What a log line or an outcome says of any failure on the way to a session. */
export function describeAuthFailure(error: unknown): {
  readonly code: string;
  readonly message: string;
} {
  const code = isOrvaneAuthError(error) ? error.code : 'unexpected_error';
  return { code, message: describeError(error) };
}
