import { describeError, errorCode } from '../common/errors.ts';

/** A request to the auth server that failed. */
export class OrvaneAuthError extends Error {
  override readonly name = 'OrvaneAuthError';
  /** HTTP status of the response, or 0 if there was none. */
  readonly status: number;
  /** The server's error code, or one of the codes listed at `AuthClient`. */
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

/** Returns true if the server itself refused the refresh token, and not a proxy in between. */
export function isRefreshRejected(error: unknown): error is OrvaneAuthError {
  return (
    isOrvaneAuthError(error) &&
    (error.status === 400 || error.status === 401) &&
    error.code !== 'invalid_response'
  );
}

/**
 * Returns true if the server's certificate is not valid according to the clock of this computer.
 */
export function isCertificateDateError(error: unknown): boolean {
  const reason = isOrvaneAuthError(error) ? errorCode(error.cause) : undefined;
  return reason === 'CERT_NOT_YET_VALID' || reason === 'CERT_HAS_EXPIRED';
}

/** Describes any error during sign-in or renewal, for log lines and results. */
export function describeAuthFailure(error: unknown): {
  readonly code: string;
  readonly message: string;
} {
  const code = isOrvaneAuthError(error) ? error.code : 'unexpected_error';
  return { code, message: describeError(error) };
}
