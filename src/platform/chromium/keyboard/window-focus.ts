import { setTimeout as sleep } from 'node:timers/promises';
import { createSignal, type Unsubscribe } from '../../../common/signal.ts';

/** Time for the focus to move from one page in the window to another, which is no loss of focus. */
const MOVE_MS = 60;
/** Timeout for a page to say whether it has the focus. */
const RESPONSE_TIMEOUT_MS = 1000;

/** Tracks whether a window has the focus, in any of its pages. */
export interface WindowFocus {
  readonly focused: boolean;
  /** Call with whether any page in the window has the focus, whenever one has received or lost it. */
  update(isHeld: boolean): void;
  onGained(listener: () => void): Unsubscribe;
  onLost(listener: () => void): Unsubscribe;
  end(): void;
}

export function createWindowFocus({
  checkParts,
  onListenerError,
}: {
  /** Returns true if any part has the focus. On a busy computer, a part may report it late. */
  readonly checkParts: () => Promise<boolean>;
  readonly onListenerError: (error: unknown) => void;
}): WindowFocus {
  const gained = createSignal<[]>(onListenerError);
  const lost = createSignal<[]>(onListenerError);
  let focused = false;
  /** Counts the reports of all parts. */
  let version = 0;

  async function loseUnlessHeld(): Promise<void> {
    const reported = version;
    await sleep(MOVE_MS, undefined, { ref: false });
    if (reported !== version) return;
    const limit = sleep(RESPONSE_TIMEOUT_MS, false, { ref: false });
    const hasFocus = await Promise.race([checkParts().catch(() => false), limit]);
    if (hasFocus || reported !== version) return;
    focused = false;
    lost.emit();
  }

  return {
    get focused() {
      return focused;
    },
    update(isHeld) {
      version += 1;
      if (!isHeld) {
        if (focused) void loseUnlessHeld();
      } else if (!focused) {
        focused = true;
        gained.emit();
      }
    },
    onGained: gained.subscribe,
    onLost: lost.subscribe,
    end() {
      version += 1;
    },
  };
}
