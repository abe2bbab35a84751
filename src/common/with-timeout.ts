export interface TimeoutOptions {
  readonly milliseconds: number;
  /** Creates the error to reject with after the timeout. */
  readonly exceeded: () => Error;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Runs `work`, and rejects when the timeout expires or the signal aborts. `work` can restart the
 * timeout when it makes progress. It gets a signal that tells it to stop, but its end is not
 * awaited.
 */
export async function withTimeout<Value>(
  limit: TimeoutOptions,
  work: (signal: AbortSignal, restartTimeout: () => void) => Promise<Value>,
): Promise<Value> {
  const timeout = new AbortController();
  const startTimer = () => setTimeout(() => timeout.abort(limit.exceeded()), limit.milliseconds);
  let timer = startTimer();
  const signal = limit.signal ? AbortSignal.any([limit.signal, timeout.signal]) : timeout.signal;
  const aborted = Promise.withResolvers<never>();
  const rejectOnAbort = () => aborted.reject(signal.reason);
  signal.addEventListener('abort', rejectOnAbort);
  try {
    signal.throwIfAborted();
    const restartTimeout = () => {
      clearTimeout(timer);
      timer = startTimer();
    };
    return await Promise.race([work(signal, restartTimeout), aborted.promise]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', rejectOnAbort);
  }
}
