import { pagePush, pageRequest } from '../common/page-channel.ts';

/** Where the update of the running app stands. What does not apply is left out, never null. */
export type UpdateStatus = {
  readonly currentVersion: string;
  /** The person is watching: they asked for the check, or have to see what happened. */
  readonly manual: boolean;
} & UpdatePhase;

export type UpdatePhase =
  | { readonly phase: 'idle' | 'checking' | 'up-to-date' }
  | { readonly phase: 'available'; readonly availableVersion: string }
  | ({ readonly phase: 'downloading'; readonly availableVersion?: string } & DownloadProgress)
  | {
      readonly phase: 'downloaded';
      readonly availableVersion: string;
      /** The person has closed this version's card since the app started. */
      readonly dismissed?: boolean;
    }
  | { readonly phase: 'error'; readonly code: UpdateErrorCode }
  | { readonly phase: 'unsupported'; readonly code: UpdateUnsupportedCode };

export interface DownloadProgress {
  /** From 0 to 100, in steps of 0.1. */
  readonly percent: number;
  /** Bytes. */
  readonly total?: number;
  readonly transferred?: number;
  readonly bytesPerSecond?: number;
  /** Nothing has come for a while. */
  readonly stalled?: true;
}

/** What a person has to know of, and to settle: no background check takes it away. */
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
  /** A check that the person asked for. Answered when it ends; a download goes on by itself. */
  check: pageRequest<[], UpdateStatus>('updates:check', 'own-page'),
  /** Installs the downloaded version. Whatever comes of it arrives as status pushes. */
  install: pageRequest<[], void>('updates:install', 'own-page'),
  /** Closes this version's card until the app starts again. */
  dismiss: pageRequest<[version: string], UpdateStatus>('updates:dismiss', 'own-page', 1),
  /** Opens the full installer in the system browser; true when that worked. */
  openDownloadPage: pageRequest<[], boolean>('updates:open-download-page', 'own-page'),
} as const;

/** Every change of the status. */
export const updateStatusChanged = pagePush<[status: UpdateStatus]>('updates:changed');

/** Shows the update dialog on the check that has just begun. */
export const openUpdateDialog = pagePush('updates:open-dialog');
