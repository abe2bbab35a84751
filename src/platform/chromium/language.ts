import { createSignal, type Unsubscribe } from '../../common/signal.ts';

/** The app's language, which the user can change while the app runs. */
export interface AppLanguage {
  /** Language tag, such as "zh-CN". Undefined for the system's language. */
  readonly tag: string | undefined;
  onChanged(listener: () => void): Unsubscribe;
}

export function createLanguage(
  initial: string | undefined,
  onListenerError: (error: unknown) => void,
): { readonly language: AppLanguage; setLanguage(tag: string): void } {
  const changed = createSignal<[]>(onListenerError);
  let current = initial;
  return {
    language: Object.freeze({
      get tag() {
        return current;
      },
      onChanged: changed.subscribe,
    }),
    setLanguage(tag) {
      if (tag === current) return;
      current = tag;
      changed.emit();
    },
  };
}
