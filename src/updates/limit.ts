/**
 * Gives up work that may never end: when the signal fires, or when so long has passed since it began
 * or last said that it goes on.
 */
export async function withLimit<Value>(
  limit: {
    readonly milliseconds: number;
    /** What the failure then says. */
    readonly exceeded: string;
    readonly signal?: AbortSignal;
  },
  work: (signal: AbortSignal, goesOn: () => void) => Promise<Value>,
): Promise<Value> {
  const { milliseconds, exceeded } = limit;
  const clock = new AbortController();
  const startTimer = () => setTimeout(() => clock.abort(new Error(exceeded)), milliseconds);
  let timer = startTimer();
  const signal = limit.signal ? AbortSignal.any([limit.signal, clock.signal]) : clock.signal;
  const givenUp = new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  try {
    signal.throwIfAborted();
    const goesOn = () => {
      clearTimeout(timer);
      timer = startTimer();
    };
    return await Promise.race([work(signal, goesOn), givenUp]);
  } finally {
    clearTimeout(timer);
  }
}
