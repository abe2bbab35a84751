import { fillIn, type Language, textsIn } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type {
  NotificationOutcome,
  NotificationPresenter,
  NotificationText,
} from '../../platform/platform.ts';
import type {
  AttentionItem,
  AttentionState,
  CloudSpaceFocus,
  ReminderNavigation,
} from '../records.ts';
import { reminderTexts } from '../texts.ts';
import { reminderNotificationText } from './text.ts';

/** Shows one notification for each new reminder, unless its message is already on screen. */
export interface ReminderNotifier {
  observe(state: AttentionState | null): void;
  /** Call with the server's time when its event stream opens. Only the first call counts. */
  connected(serverTime: number): void;
  reset(): void;
  /** Returns and clears the message to show, which a click on a notification has set. */
  takePendingNavigation(): ReminderNavigation | null;
  leaveNavigation(navigation: ReminderNavigation): void;
}

export interface ReminderNotifierOptions {
  readonly show: NotificationPresenter;
  readonly locale: () => Language;
  readonly selfId: () => string | undefined;
  readonly presence: () => { readonly windowFocused: boolean; readonly focus: CloudSpaceFocus };
  /** Brings the agent's page to the front, which then calls `takePendingNavigation`. */
  readonly reveal: () => void;
  readonly log: Log;
}

/** Limit for notifications at a time, because more would hide those of other apps. */
const MAX_NOTIFICATIONS = 5;
/** Maximum age of a message at the start of the app. Older ones get no notification. */
const BACKLOG_MS = 10 * 60_000;
const MAX_SEEN_IDS = 2000;

export function createCloudSpaceNotifier(options: ReminderNotifierOptions): ReminderNotifier {
  const { log } = options;
  /** Message ids, the most recently seen last. */
  const seen = new Set<string>();
  /** When the first reminders were loaded, by this computer's clock, which may be wrong. */
  let baselineAt: number | undefined;
  /** Start time by the server's clock, which also dates the messages. */
  let serverStartTime: number | undefined;
  let pending: ReminderNavigation | null = null;

  function observe(state: AttentionState | null): void {
    if (!state) return;
    const shouldNotify = createNotificationFilter();
    const unseen = state.unread.filter(({ messageId }) => !markSeen(messageId));
    for (const id of seen) {
      if (seen.size <= MAX_SEEN_IDS) break;
      seen.delete(id);
    }
    if (baselineAt === undefined) {
      baselineAt = Date.now();
      log(`reminder notifications start from ${state.unread.length} unread`);
      return;
    }
    const newItems = unseen.filter(shouldNotify);
    const skipped = unseen.length - newItems.length;
    if (newItems.length > 0) notify(newItems, skipped);
    else if (skipped > 0) {
      log(`${skipped} new reminder(s) not notified (own, backlog or on screen)`);
    }
  }

  /** Returns whether the id was already seen. */
  function markSeen(id: string): boolean {
    const wasSeen = seen.delete(id);
    seen.add(id);
    return wasSeen;
  }

  function createNotificationFilter(): (item: AttentionItem) => boolean {
    const selfId = options.selfId();
    const { windowFocused, focus } = options.presence();
    const oldest = (serverStartTime ?? baselineAt ?? 0) - BACKLOG_MS;
    return ({ channelId, message }) => {
      const isOnScreen =
        windowFocused &&
        focus?.channelId === channelId &&
        (message.parentId === null || message.parentId === focus.threadRootId);
      const isOwn = selfId !== undefined && message.authorId === selfId;
      return !isOwn && !isOnScreen && !(Date.parse(message.timestamp) < oldest);
    };
  }

  function notify(newItems: readonly AttentionItem[], skipped: number): void {
    const locale = options.locale();
    const outcomes = createOutcomeLog(log);
    const selfId = options.selfId();
    const show = (text: NotificationText, navigation: ReminderNavigation | null) => {
      // The notification may still be visible after another user has signed in.
      const clicked = () => options.selfId() === selfId && openReminder(navigation);
      return options.show(text, clicked, outcomes.expect());
    };

    // The newest notification is shown last, because the system puts the latest on top.
    const notices = newItems
      .slice(0, MAX_NOTIFICATIONS)
      .toReversed()
      .map((item) => show(reminderNotificationText(item, locale), navigationTo(item)));
    const more = newItems.length - MAX_NOTIFICATIONS;
    if (more > 0) {
      const { moreTitle, moreBody } = textsIn(reminderTexts, locale);
      notices.push(show({ title: fillIn(moreTitle, { count: more }), body: moreBody }, null));
    }
    const requested = notices.filter(Boolean).length;
    log(
      `${newItems.length} new reminder(s): ${requested} notification(s) handed to the system` +
        `${requested === 0 ? ' (not supported on this system)' : ''}` +
        `${skipped > 0 ? `, ${skipped} skipped` : ''}`,
    );
  }

  function openReminder(navigation: ReminderNavigation | null): void {
    pending = navigation;
    log('reminder notification clicked');
    options.reveal();
  }

  return Object.freeze<ReminderNotifier>({
    observe,
    connected(serverTime) {
      serverStartTime ??= serverTime;
    },
    reset() {
      seen.clear();
      baselineAt = undefined;
      serverStartTime = undefined;
      pending = null;
    },
    takePendingNavigation() {
      const navigation = pending;
      pending = null;
      return navigation;
    },
    leaveNavigation(navigation) {
      pending = navigation;
    },
  });
}

function navigationTo({ channelId, threadRootId, messageId }: AttentionItem): ReminderNavigation {
  return { channelId, ...(threadRootId !== null && { rootId: threadRootId }), messageId };
}

/** Logs one line with the outcome of a group of notifications. */
function createOutcomeLog(log: Log) {
  let expected = 0;
  const settled: NotificationOutcome[] = [];

  return {
    expect() {
      expected += 1;
      return (outcome: NotificationOutcome) => {
        settled.push(outcome);
        if (settled.length < expected) return;
        const errors = settled.flatMap((each) => (each.shown ? [] : [each.error]));
        const reasons = errors.length > 0 ? ` (${[...new Set(errors)].join('; ')})` : '';
        const shown = settled.length - errors.length;
        log(
          `reminder notifications: ${shown} shown by the system, ${errors.length} not shown${reasons}`,
        );
      };
    },
  };
}
