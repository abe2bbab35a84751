/** Returns the error's message, or the thrown value as text. */
export function describeError(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Returns the error's stack trace, which includes the message, for dialogs and crash reports. */
export function describeWithStack(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}

/** Returns the code of a system error, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (!(error instanceof Error) || !('code' in error)) return undefined;
  return typeof error.code === 'string' ? error.code : undefined;
}

/** Returns the code of a system error, or "unknown" if it has none. */
export function errorCodeOrUnknown(error: unknown): string {
  return errorCode(error) ?? 'unknown';
}

/**
 * Describes an error in one word, for logs that must not contain its message. Returns its code,
 * such as "EADDRINUSE", or its name, or the type of the thrown value.
 */
export function errorClassOf(error: unknown): string {
  const { code } = Object(error);
  if (typeof code === 'string' && /^[\w.:-]{1,64}$/.test(code)) return code;
  if (!(error instanceof Error)) return typeof error;
  return /^[\w$]{1,64}$/.test(error.name) ? error.name : 'Error';
}

/** Returns the code of a system error, such as "EACCES", or the message if it has no code. */
export function codeOrMessageOf(error: unknown): string {
  return errorCode(error) ?? describeError(error);
}
