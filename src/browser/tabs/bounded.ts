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
  const cancel = () => reject(signal.reason);
  const timer = setTimeout(() => reject(onTimeout()), limitMs);
  signal.addEventListener('abort', cancel);
  if (signal.aborted) cancel();
  work.then(resolve, reject);
  return promise.finally(() => {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  });
}
