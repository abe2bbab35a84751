import { setTimeout as sleep } from 'node:timers/promises';
import type { Notifications, NotificationText, ShownNotification } from '../platform.ts';

export interface ClosableNotification extends ShownNotification {
  /** Removes the notification from the screen. May reject. */
  close(): Promise<unknown>;
}

/** The part of the system or the browser that displays notifications. */
export interface NotificationDisplay {
  readonly supported: boolean;
  show(text: NotificationText): Promise<ClosableNotification>;
}

/** A quit must not wait longer for a desktop that does not respond. */
const CLOSE_TIMEOUT_MS = 1000;

/** Shows notifications, and closes each one after a click and all of them on quit. */
export function createNotifications(
  display: NotificationDisplay,
): Notifications & { closeAll(): Promise<void> } {
  const open = new Set<ClosableNotification>();
  let closing = false;

  async function close(notification: ClosableNotification): Promise<void> {
    open.delete(notification);
    // It may be gone already, or the desktop may be.
    await notification.close().catch(() => undefined);
  }

  return Object.freeze({
    get supported() {
      return display.supported;
    },
    async show(text: NotificationText) {
      const notification = await display.show(text);
      open.add(notification);
      void notification.ended.then((how) => {
        open.delete(notification);
        if (how === 'clicked') void close(notification);
      });
      if (closing) void close(notification);
      return notification;
    },
    async closeAll() {
      closing = true;
      await Promise.race([
        Promise.all([...open].map(close)),
        sleep(CLOSE_TIMEOUT_MS, undefined, { ref: false }),
      ]);
    },
  });
}
