/** Lets any number of callers wait for the next call of `wake`. */
export interface Waiters {
  readonly size: number;
  /** Resolves on `wake`. Rejects with the error from `wake`, or with `cancelled` on abort. */
  wait(signal: AbortSignal, cancelled: () => Error): Promise<void>;
  wake(error?: () => Error): void;
}

export function createWaiters(): Waiters {
  const waiting = new Set<PromiseWithResolvers<void>>();
  return Object.freeze<Waiters>({
    get size() {
      return waiting.size;
    },
    async wait(signal, cancelled) {
      if (signal.aborted) throw cancelled();
      const waiter = Promise.withResolvers<void>();
      const cancel = () => waiter.reject(cancelled());
      waiting.add(waiter);
      signal.addEventListener('abort', cancel);
      try {
        await waiter.promise;
      } finally {
        waiting.delete(waiter);
        signal.removeEventListener('abort', cancel);
      }
    },
    wake(error) {
      for (const { resolve, reject } of waiting) {
        if (error) reject(error());
        else resolve();
      }
      waiting.clear();
    },
  });
}
