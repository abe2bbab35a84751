import { fillIn, type Language, textsIn } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type { NotificationText } from '../../platform/platform.ts';
import type {
  AttentionItem,
  AttentionState,
  CloudSpaceFocus,
  ReminderNavigation,
} from '../records.ts';
import { reminderTexts } from '../texts.ts';
import { reminderNotificationText } from './text.ts';

/** Tells the person of each new reminder, once, unless they have it before them. */
export interface ReminderNotifier {
  observe(state: AttentionState | null): void;
  reset(): void;
  /** Where the last click on a notification leads. Whoever takes it goes there. */
  takePendingNavigation(): ReminderNavigation | null;
  leaveNavigation(navigation: ReminderNavigation): void;
}

type Outcome = { readonly shown: true } | { readonly shown: false; readonly error: string };

export interface ReminderNotifierOptions {
  /** Answers false where the system has no notifications. */
  readonly show: (
    text: NotificationText,
    onClick: () => void,
    onSettled: (outcome: Outcome) => void,
  ) => boolean;
  readonly locale: () => Language;
  readonly selfId: () => string | undefined;
  readonly presence: () => { readonly windowFocused: boolean; readonly focus: CloudSpaceFocus };
  /** Brings the page forward, which then takes the place. */
  readonly reveal: () => void;
  readonly log: Log;
}

/** More at once would bury whatever else the system has to tell. */
const MOST_AT_ONCE = 5;
/** What was written long before the start is no news. */
const BACKLOG_MS = 10 * 60_000;
const MOST_REMEMBERED = 2000;

export function createCloudSpaceNotifier(options: ReminderNotifierOptions): ReminderNotifier {
  const { log } = options;
  /** The latest last. */
  const seen = new Set<string>();
  let baselineAt: number | undefined;
  let pending: ReminderNavigation | null = null;

  function observe(state: AttentionState | null): void {
    if (!state) return;
    const isNews = whatIsNews();
    const unseen = state.unread.filter(({ messageId }) => !remember(messageId));
    for (const id of seen) {
      if (seen.size <= MOST_REMEMBERED) break;
      seen.delete(id);
    }
    if (baselineAt === undefined) {
      baselineAt = Date.now();
      log(`reminder notifications start from ${state.unread.length} unread`);
      return;
    }
    const news = unseen.filter(isNews);
    const skipped = unseen.length - news.length;
    if (news.length > 0) notify(news, skipped);
    else if (skipped > 0) {
      log(`${skipped} new reminder(s) not notified (own, backlog or on screen)`);
    }
  }

  /** Whether it was known. */
  function remember(id: string): boolean {
    const known = seen.delete(id);
    seen.add(id);
    return known;
  }

  function whatIsNews(): (item: AttentionItem) => boolean {
    const selfId = options.selfId();
    const { windowFocused, focus } = options.presence();
    const oldest = (baselineAt ?? 0) - BACKLOG_MS;
    return ({ channelId, message }) => {
      const isOnScreen =
        windowFocused &&
        focus?.channelId === channelId &&
        (message.parentId === null || message.parentId === focus.threadRootId);
      const isOwn = selfId !== undefined && message.authorId === selfId;
      return !isOwn && !isOnScreen && !(Date.parse(message.timestamp) < oldest);
    };
  }

  function notify(news: readonly AttentionItem[], skipped: number): void {
    const locale = options.locale();
    const outcomes = createOutcomes(log);
    const selfId = options.selfId();
    const show = (text: NotificationText, navigation: ReminderNavigation | null) => {
      // It may still stand there when somebody else has signed in.
      const clicked = () => options.selfId() === selfId && follow(navigation);
      return options.show(text, clicked, outcomes.expect());
    };

    // The newest is shown last, and so stands on top.
    const notices = news
      .slice(0, MOST_AT_ONCE)
      .toReversed()
      .map((item) => show(reminderNotificationText(item, locale), placeOf(item)));
    const more = news.length - MOST_AT_ONCE;
    if (more > 0) {
      const { moreTitle, moreBody } = textsIn(reminderTexts, locale);
      notices.push(show({ title: fillIn(moreTitle, { count: more }), body: moreBody }, null));
    }
    const requested = notices.filter(Boolean).length;
    log(
      `${news.length} new reminder(s): ${requested} notification(s) handed to the system` +
        `${requested === 0 ? ' (not supported on this system)' : ''}` +
        `${skipped > 0 ? `, ${skipped} skipped` : ''}`,
    );
  }

  function follow(navigation: ReminderNavigation | null): void {
    pending = navigation;
    log('reminder notification clicked');
    options.reveal();
  }

  return Object.freeze<ReminderNotifier>({
    observe,
    reset() {
      seen.clear();
      baselineAt = undefined;
      pending = null;
    },
    takePendingNavigation() {
      const taken = pending;
      pending = null;
      return taken;
    },
    leaveNavigation(navigation) {
      pending = navigation;
    },
  });
}

function placeOf({ channelId, threadRootId, messageId }: AttentionItem): ReminderNavigation {
  return { channelId, ...(threadRootId !== null && { rootId: threadRootId }), messageId };
}

/** Tells once what became of several notifications. */
function createOutcomes(log: Log) {
  let expected = 0;
  const settled: Outcome[] = [];

  return {
    expect() {
      expected += 1;
      return (outcome: Outcome) => {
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
