/** What a log line or a message says of a failure: its message, or the thrown value as text. */
export function describeError(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** What an error box says of a failure: with the place where it happened, for whoever is asked for help. */
export function describeWithStack(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}

/** The text code of a system error, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (!(error instanceof Error) || !('code' in error)) return undefined;
  return typeof error.code === 'string' ? error.code : undefined;
}

/** The same for a log; "unknown" for a failure that has none. */
export function errorCodeOrUnknown(error: unknown): string {
  return errorCode(error) ?? 'unknown';
}

/**
 * A failure's kind in one word, for a log that must not hold its message: a code, such as
 * "EADDRINUSE", else the error's name, else the kind of value that was thrown.
 */
export function errorClassOf(error: unknown): string {
  const { code } = Object(error);
  if (typeof code === 'string' && /^[\w.:-]{1,64}$/.test(code)) return code;
  if (!(error instanceof Error)) return typeof error;
  return /^[\w$]{1,64}$/.test(error.name) ? error.name : 'Error';
}

/** Why a file could not be read, in as few words as there are: a code, such as "EACCES", else the message. */
export function codeOrMessageOf(error: unknown): string {
  return errorCode(error) ?? describeError(error);
}
