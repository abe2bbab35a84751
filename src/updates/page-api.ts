import { pagePush, pageRequest } from '../common/page-channel.ts';

/** State of the app's update. Absent members do not apply; none is null. */
export type UpdateStatus = {
  readonly currentVersion: string;
  /** True if the user is waiting for the outcome or must see it. */
  readonly manual: boolean;
} & UpdatePhase;

export type UpdatePhase =
  | { readonly phase: 'idle' | 'checking' | 'up-to-date' }
  | { readonly phase: 'available'; readonly availableVersion: string }
  | ({ readonly phase: 'downloading'; readonly availableVersion?: string } & DownloadProgress)
  | {
      readonly phase: 'downloaded';
      readonly availableVersion: string;
      /** True if the user has closed this version's card since the app started. */
      readonly dismissed?: boolean;
    }
  | { readonly phase: 'error'; readonly code: UpdateErrorCode }
  | { readonly phase: 'unsupported'; readonly code: UpdateUnsupportedCode };

export interface DownloadProgress {
  /** From 0 to 100 with one decimal. */
  readonly percent: number;
  /** Size in bytes. */
  readonly total?: number;
  readonly transferred?: number;
  readonly bytesPerSecond?: number;
  /** True if no data has arrived for a while. */
  readonly stalled?: true;
}

/** Failures that stay visible until the user checks for updates again. */
export const UPDATE_ATTENTION_CODES = [
  'update-file-locked',
  'install-busy',
  'install-failed',
  'install-timeout',
  'install-not-writable',
] as const;
export type UpdateAttentionCode = (typeof UPDATE_ATTENTION_CODES)[number];

export type UpdateErrorCode = 'check-failed' | 'download-failed' | UpdateAttentionCode;
export type UpdateUnsupportedCode = 'no-update-origin' | 'not-installed-build';
export type UpdateCode = UpdateErrorCode | UpdateUnsupportedCode;

export const updateRequests = {
  status: pageRequest<[], UpdateStatus>('updates:status', 'own-page'),
  /**
   * Checks for updates at the user's request. Responds when the check ends; a download continues in
   * the background.
   */
  check: pageRequest<[], UpdateStatus>('updates:check', 'own-page'),
  /** Installs the downloaded version. The outcome is pushed as a status. */
  install: pageRequest<[], void>('updates:install', 'own-page'),
  /** Closes this version's card until the next start. */
  dismiss: pageRequest<[version: string], UpdateStatus>('updates:dismiss', 'own-page', 1),
  /**
   * Opens the download of the full installer in the system browser. Returns whether this succeeded.
   */
  openDownloadPage: pageRequest<[], boolean>('updates:open-download-page', 'own-page'),
} as const;

/** Sent whenever the status has changed. */
export const updateStatusChanged = pagePush<[status: UpdateStatus]>('updates:changed');

/** Opens the update dialog for a check that has just started. */
export const openUpdateDialog = pagePush('updates:open-dialog');
