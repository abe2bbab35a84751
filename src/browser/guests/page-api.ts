import { pagePush, pageRequest } from '../../common/page-channel.ts';
import type { GuestPosition } from '../../platform/platform.ts';

/**
 * Permission to open one guest, with a web view that has this partition and the lease's bootstrap
 * address.
 */
export interface GuestReservation {
  readonly lease: string;
  readonly partition: string;
}

/** A page in one of the user's own tabs asked to open this address in a new tab. */
export interface GuestOpenRequest {
  readonly lease: string;
  readonly url: string;
}

export const DESKTOP_BROWSER_IPC = {
  acquire: pageRequest<[workspaceKey: string], GuestReservation>(
    'ravk-desktop:browser-acquire',
    'harness-page',
    1,
  ),
  /** Ends a lease and closes its guest. */
  release: pageRequest<[lease: string], void>('ravk-desktop:browser-release', 'harness-page', 1),
  openRequested: pagePush<[request: GuestOpenRequest]>('ravk-desktop:browser-open-requested'),
} as const;

export const WEB_VIEW_COMMANDS = ['back', 'forward', 'reload', 'stop'] as const;
export type WebViewCommand = (typeof WEB_VIEW_COMMANDS)[number];

export interface WebViewState {
  readonly address: string;
  readonly title: string;
  readonly loading: boolean;
  /** True if the page's process has ended. The next load starts a new one. */
  readonly crashed: boolean;
}

/** Requests of the page's `<webview>` elements, each of which shows the guest of one lease. */
export const webViewRequests = {
  /** Resolves when the guest exists. */
  attach: pageRequest<[source: string, partition: string], void>(
    'ravk-desktop:web-view-attach',
    'harness-page',
    2,
  ),
  place: pageRequest<[lease: string, place: GuestPosition | null], void>(
    'ravk-desktop:web-view-place',
    'harness-page',
    2,
  ),
  load: pageRequest<[lease: string, address: string], void>(
    'ravk-desktop:web-view-load',
    'harness-page',
    2,
  ),
  step: pageRequest<[lease: string, step: WebViewCommand], void>(
    'ravk-desktop:web-view-step',
    'harness-page',
    2,
  ),
} as const;

export const webViewChanged = pagePush<[lease: string, state: WebViewState]>(
  'ravk-desktop:web-view-changed',
);
