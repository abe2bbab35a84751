import type { Wait } from '../../common/wait.ts';

/** Lets uploads wait while the server cannot be reached. */
export interface Pause {
  isActive(): boolean;
  /** Begins a pause, unless there is one. */
  begin(): void;
  end(): void;
}

/** Each delay between two checks is twice the one before, up to the maximum. */
const FIRST_CHECK_MS = 2000;
const MAX_CHECK_DELAY_MS = 60_000;

export function createPause({
  isOver,
  onOver,
  wait,
}: {
  /** Called after each delay. The signal aborts if the pause is ended meanwhile. */
  readonly isOver: (signal: AbortSignal) => Promise<boolean>;
  /** Called when a check has ended the pause. */
  readonly onOver: () => void;
  readonly wait: Wait;
}): Pause {
  let current: AbortController | undefined;

  function end(): void {
    current?.abort();
    current = undefined;
  }

  async function checkRepeatedly(signal: AbortSignal): Promise<void> {
    let delay = FIRST_CHECK_MS;
    do {
      await wait(delay, signal);
      delay = Math.min(2 * delay, MAX_CHECK_DELAY_MS);
    } while (!signal.aborted && !(await isOver(signal)));
    if (signal.aborted) return;
    end();
    onOver();
  }

  return {
    isActive: () => current !== undefined,
    begin() {
      if (current) return;
      current = new AbortController();
      void checkRepeatedly(current.signal);
    },
    end,
  };
}
