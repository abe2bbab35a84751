import { setTimeout as sleep } from 'node:timers/promises';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';

/** The keyboard passes from one part of the window to another; that is no loss of focus. */
const FOCUS_PASSES = 60;
/** A part that does not answer by then does not have it. */
const ANSWER_LIMIT = 1000;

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

export function createWindowFocus({
  askParts,
  onListenerError,
}: {
  /** On a busy computer, a part may have the keyboard long before it tells so. */
  readonly askParts: () => Promise<boolean>;
  readonly onListenerError: (error: unknown) => void;
}): WindowFocus {
  const gained = createSignal<[]>(onListenerError);
  const lost = createSignal<[]>(onListenerError);
  const holders = new Set<object>();
  let focused = false;
  /** Of the latest word from any part. */
  let version = 0;

  async function loseUnlessHeld(): Promise<void> {
    const told = version;
    await sleep(FOCUS_PASSES, undefined, { ref: false });
    if (told !== version) return;
    const limit = sleep(ANSWER_LIMIT, false, { ref: false });
    const held = await Promise.race([askParts().catch(() => false), limit]);
    if (held || told !== version) return;
    focused = false;
    lost.emit();
  }

  return {
    get focused() {
      return focused;
    },
    tell(part, has) {
      if (has) holders.add(part);
      else holders.delete(part);
      version += 1;
      if (holders.size === 0) {
        if (focused) void loseUnlessHeld();
      } else if (!focused) {
        focused = true;
        gained.emit();
      }
    },
    has: (part) => holders.has(part),
    onGained: gained.subscribe,
    onLost: lost.subscribe,
    end() {
      version += 1;
    },
  };
}
