import type { SessionManager } from '../account/index.ts';
import type { Log } from '../common/log.ts';
import type { RequestSender } from '../common/page-channel.ts';
import type { Unsubscribe } from '../common/signal.ts';
import type { AttentionTracker } from './attention/tracker.ts';
import type { CloudSpaceRealtime } from './live/realtime.ts';
import type { ReminderNotifier } from './reminders/notifier.ts';

/** Runs the live parts of the cloud space while a page uses them and the user is signed in. */
export interface CloudSpaceActivation {
  /** Activates until the page calls `deactivate` or is gone. A second page replaces the first. */
  activate(page: ActivatingPage): void;
  deactivate(): void;
  /** Call when the user returns to the window: refreshes reminders that may be stale. */
  revalidate(): void;
}

export type ActivatingPage = Pick<RequestSender, 'onGone'>;

export interface CloudSpaceActivationOptions {
  readonly session: Pick<SessionManager, 'getState' | 'subscribe'>;
  readonly attention: Pick<AttentionTracker, 'reset' | 'revalidate'>;
  readonly notifier: Pick<ReminderNotifier, 'reset'>;
  readonly realtime: Pick<CloudSpaceRealtime, 'start' | 'stop'>;
  readonly log: Log;
}

export function createCloudSpaceActivation(
  options: CloudSpaceActivationOptions,
): CloudSpaceActivation {
  const { session, attention, notifier, realtime, log } = options;
  let active: ActivatingPage | undefined;
  let stopWatching: Unsubscribe = () => {};
  let live = false;

  function sync(): void {
    const signedIn = session.getState().status === 'signed-in';
    if (active && signedIn) {
      realtime.start();
      // The event stream reports changes only, so the first state must be requested here.
      if (!live) attention.revalidate();
      live = true;
    } else if (live || !signedIn) {
      live = false;
      attention.reset();
      notifier.reset();
      realtime.stop();
    }
  }

  function deactivate(): void {
    if (active) log('deactivated');
    stopWatching();
    active = undefined;
    sync();
  }

  session.subscribe(sync);
  sync();

  return Object.freeze<CloudSpaceActivation>({
    activate(page) {
      if (page !== active) {
        if (active) {
          log('activate: a different page activated; watching it instead of the previous one');
        } else log('activated by the page');
        stopWatching();
        active = page;
        stopWatching = page.onGone(() => {
          if (active !== page) return;
          log('the activating page went');
          deactivate();
        });
      }
      sync();
    },
    deactivate,
    revalidate() {
      if (live) attention.revalidate();
    },
  });
}
