import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';

/** Shows the number of unread reminders on the app's icon. */
export interface CloudSpaceBadge {
  show(count: number): void;
  /** Sets the number again after a window was created, which may have started without it. */
  reapply(): void;
}

export function createCloudSpaceBadge(options: {
  /** Rejects if the operating system does not accept the number. */
  readonly setBadgeCount: (count: number) => Promise<void>;
  readonly log: Log;
}): CloudSpaceBadge {
  const { setBadgeCount, log } = options;
  let shown = 0;

  const draw = () =>
    void setBadgeCount(shown).catch((error: unknown) =>
      log(`badge update failed: ${describeError(error)}`),
    );

  return Object.freeze<CloudSpaceBadge>({
    show(count) {
      if (count === shown) return;
      shown = count;
      draw();
    },
    reapply() {
      if (shown > 0) draw();
    },
  });
}
