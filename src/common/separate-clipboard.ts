import { createSignal, type Unsubscribe } from './signal.ts';

/** A clipboard that a program uses in web pages in place of the user's. */
export interface SeparateClipboard {
  /** Empty if nothing was copied yet. */
  readonly text: string;
  copy(text: string): void;
  onChanged(listener: () => void): Unsubscribe;
}

const LONGEST_TEXT = 1_000_000;

export function createSeparateClipboard(
  onListenerError: (error: unknown) => void,
): SeparateClipboard {
  const changed = createSignal<[]>(onListenerError);
  let text = '';
  return Object.freeze({
    get text() {
      return text;
    },
    copy(copied: string) {
      text = copied.slice(0, LONGEST_TEXT);
      changed.emit();
    },
    onChanged: changed.subscribe,
  });
}
