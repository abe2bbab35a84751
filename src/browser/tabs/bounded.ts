export interface Bounds {
  readonly limitMs: number;
  readonly signal: AbortSignal;
  readonly onTimeout: () => Error;
}

/**
 * What the work comes to, unless it takes too long or nobody wants it any more. The work itself goes
 * on.
 */
export function bounded<Result>(
  work: Promise<Result>,
  { limitMs, signal, onTimeout }: Bounds,
): Promise<Result> {
  const { promise, resolve, reject } = Promise.withResolvers<Result>();
  const cancel = () => reject(cancellation(signal));
  const timer = setTimeout(() => reject(onTimeout()), limitMs);
  signal.addEventListener('abort', cancel);
  if (signal.aborted) cancel();
  work.then(resolve, reject);
  return promise.finally(() => {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  });
}

/** With what a request fails that has been cancelled. */
export function cancellation({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new Error('the browser request was cancelled');
}
