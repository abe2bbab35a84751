import { createSignal, type Unsubscribe } from '../../common/signal.ts';

/** The keyboard passes from one part of the window to another; that is no loss of focus. */
const FOCUS_PASSES = 60;

/** Whether a window has the keyboard, whichever of its pages has it. */
export interface WindowFocus {
  readonly focused: boolean;
  /** From each part of the window that can have the keyboard. */
  tell(part: object, focused: boolean): void;
  /** Whether that part has it. */
  has(part: object): boolean;
  onGained(listener: () => void): Unsubscribe;
  onLost(listener: () => void): Unsubscribe;
  end(): void;
}

export function createWindowFocus(onListenerError: (error: unknown) => void): WindowFocus {
  const gained = createSignal<[]>(onListenerError);
  const lost = createSignal<[]>(onListenerError);
  const holders = new Set<object>();
  let focused = false;
  let timer: NodeJS.Timeout | undefined;
  return {
    get focused() {
      return focused;
    },
    tell(part, has) {
      if (has) holders.add(part);
      else holders.delete(part);
      clearTimeout(timer);
      if (holders.size > 0) {
        if (focused) return;
        focused = true;
        gained.emit();
      } else if (focused) {
        timer = setTimeout(() => {
          focused = false;
          lost.emit();
        }, FOCUS_PASSES);
      }
    },
    has: (part) => holders.has(part),
    onGained: gained.subscribe,
    onLost: lost.subscribe,
    end: () => clearTimeout(timer),
  };
}
