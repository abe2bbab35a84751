import { pagePush, pageRequest } from '../../common/page-channel.ts';
import type { GuestPosition } from '../../platform/platform.ts';

/** A guest that the page may open: by a web view with this partition, at the lease's own address. */
export interface GuestReservation {
  readonly lease: string;
  readonly partition: string;
}

/** A page in a tab of the person's wants this address in a new one. */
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
  /** The guest closes with its lease. */
  release: pageRequest<[lease: string], void>('ravk-desktop:browser-release', 'harness-page', 1),
  openRequested: pagePush<[request: GuestOpenRequest]>('ravk-desktop:browser-open-requested'),
} as const;

export const WEB_VIEW_COMMANDS = ['back', 'forward', 'reload', 'stop'] as const;
export type WebViewCommand = (typeof WEB_VIEW_COMMANDS)[number];

export interface WebViewState {
  readonly address: string;
  readonly title: string;
  readonly loading: boolean;
  /** Its page has ended; any load brings it back. */
  readonly crashed: boolean;
}

/** What stands behind the page's `<webview>` elements: each is the guest of its lease. */
export const webViewRequests = {
  /** Settles when the guest is there. */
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
