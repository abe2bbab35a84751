/** Ends a subscription. Further calls do nothing. */
export type Unsubscribe = () => void;

export interface Signal<Values extends readonly unknown[]> {
  subscribe(listener: (...values: Values) => void): Unsubscribe;
  /** Calls all current listeners in order of subscription. If one throws, the others still run. */
  emit(...values: Values): void;
}

export function createSignal<Values extends readonly unknown[]>(
  onListenerError: (error: unknown) => void,
): Signal<Values> {
  const listeners = new Set<(...values: Values) => void>();
  return Object.freeze({
    subscribe(listener: (...values: Values) => void): Unsubscribe {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    emit(...values: Values): void {
      for (const listener of [...listeners]) {
        try {
          listener(...values);
        } catch (error) {
          onListenerError(error);
        }
      }
    },
  });
}
