import { type AppServerAccess, signedInUserId } from '../account/index.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import type { DesktopWindow, Platform } from '../platform/index.ts';
import { type CloudSpaceActivationOptions, createCloudSpaceActivation } from './activation.ts';
import { createCloudSpaceBadge } from './attention/badge.ts';
import { createCloudSpaceAttentionTracker } from './attention/tracker.ts';
import { createCloudSpaceRealtime } from './live/realtime.ts';
import { registerCloudSpaceIpcHandlers } from './page-requests.ts';
import { createCloudSpaceNotifier, type ReminderNotifierOptions } from './reminders/notifier.ts';
import { createCloudSpaceService } from './service.ts';

/** Options that both `registerCloudSpace` and `registerAttachments` need. */
export interface CloudSpaceBaseOptions {
  readonly appOrigin: string;
  readonly session: AppServerAccess['session'] & CloudSpaceActivationOptions['session'];
  readonly platform: Platform;
  readonly requests: PageRequestRegistry;
  readonly log: Log;
}

export interface CloudSpaceOptions extends CloudSpaceBaseOptions {
  readonly push: SendPush;
  readonly window: () => DesktopWindow | undefined;
  readonly locale: () => Language;
  readonly showNotification: ReminderNotifierOptions['show'];
  /** Brings the agent's page to the front and sends it `cloudSpaceNavigate`. */
  readonly reveal: () => void;
}

/** Starts the cloud space: the team's channels. Its live parts run only while a page uses them. */
export function registerCloudSpace(options: CloudSpaceOptions) {
  const { appOrigin, session, platform, window, log } = options;
  const { request, setBadgeCount, openExternal } = platform;
  const access = { appOrigin, session, request };
  const service = createCloudSpaceService(access);
  const badge = createCloudSpaceBadge({ setBadgeCount, log });
  const attention = createCloudSpaceAttentionTracker({ service, showBadge: badge.show, log });
  const realtime = createCloudSpaceRealtime({
    access,
    service,
    attention,
    onWorkspaceChanged() {
      attention.reset();
      notifier.reset();
    },
    onConnected: (serverTime) => notifier.connected(serverTime),
    log,
  });
  const notifier = createCloudSpaceNotifier({
    show: options.showNotification,
    locale: options.locale,
    selfId: () => signedInUserId(session) ?? undefined,
    presence: () => ({
      windowFocused: window()?.focused ?? false,
      focus: realtime.currentFocus(),
    }),
    reveal: options.reveal,
    log,
  });
  // Subscribed before the pages, so that the user is notified before a page shows the reminder.
  attention.subscribe(notifier.observe);

  const live = { service, attention, notifier, realtime };
  const activation = createCloudSpaceActivation({ session, ...live, log });
  registerCloudSpaceIpcHandlers({ ...options, ...live, activation, openExternal });

  return Object.freeze({
    /** Call for each new window that shows the agent's page. */
    windowCreated(created: DesktopWindow) {
      badge.reapply();
      created.onFocus(activation.revalidate);
    },
    /** Call when the computer wakes from sleep. */
    resumed: realtime.retryNow,
    stop: activation.deactivate,
  });
}
