export interface TimeoutOptions {
  readonly milliseconds: number;
  /** What the caller is told when the time is up. */
  readonly exceeded: () => Error;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Gives up work that may never end: when the signal fires, or when so long has passed since it began
 * or last said that it goes on. The work is told by its own signal, but not waited for.
 */
export async function withTimeout<Value>(
  limit: TimeoutOptions,
  work: (signal: AbortSignal, goesOn: () => void) => Promise<Value>,
): Promise<Value> {
  const clock = new AbortController();
  const startTimer = () => setTimeout(() => clock.abort(limit.exceeded()), limit.milliseconds);
  let timer = startTimer();
  const signal = limit.signal ? AbortSignal.any([limit.signal, clock.signal]) : clock.signal;
  const givenUp = Promise.withResolvers<never>();
  const giveUp = () => givenUp.reject(signal.reason);
  signal.addEventListener('abort', giveUp);
  try {
    signal.throwIfAborted();
    const goesOn = () => {
      clearTimeout(timer);
      timer = startTimer();
    };
    return await Promise.race([work(signal, goesOn), givenUp.promise]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', giveUp);
  }
}
