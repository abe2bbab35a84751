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

/** What every part of the cloud space needs. */
export interface CloudSpaceBaseOptions {
  readonly appOrigin: string;
  readonly session: AppServerAccess['session'] & CloudSpaceActivationOptions['session'];
  readonly platform: Platform;
  readonly requests: PageRequestRegistry;
  readonly window: () => DesktopWindow | undefined;
  readonly locale: () => Language;
  readonly log: Log;
}

export interface CloudSpaceOptions extends CloudSpaceBaseOptions {
  readonly push: SendPush;
  readonly showNotification: ReminderNotifierOptions['show'];
  /** Brings the agent's page forward, which then takes the place that waits for it. */
  readonly reveal: () => void;
}

/** The team's channels. Their live parts run only while a page asks for them. */
export function registerCloudSpace(options: CloudSpaceOptions) {
  const { appOrigin, session, platform, window, log } = options;
  const { request, fetch, setBadgeCount, openExternal } = platform;
  const access = { appOrigin, session, request, fetch };
  const service = createCloudSpaceService(access);
  const badge = createCloudSpaceBadge({ setBadgeCount, log });
  const attention = createCloudSpaceAttentionTracker({ service, showBadge: badge.show, log });
  const realtime = createCloudSpaceRealtime({
    access,
    service,
    attention,
    onMoved() {
      attention.reset();
      notifier.reset();
    },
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
  // Before any page hears of a state, the person has been told of what is new in it.
  attention.subscribe(notifier.observe);

  const live = { service, attention, notifier, realtime };
  const activation = createCloudSpaceActivation({ session, ...live, log });
  registerCloudSpaceIpcHandlers({ ...options, ...live, activation, openExternal });

  return Object.freeze({
    /** For every window that shows the agent's pages. */
    windowCreated(created: DesktopWindow) {
      badge.reapply();
      created.onFocus(activation.revalidate);
    },
    /** The computer has woken. */
    resumed: realtime.retryNow,
    stop: activation.deactivate,
  });
}
