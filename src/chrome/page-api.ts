import { type ArgumentCount, pagePush, pageRequest } from '../common/page-channel.ts';
import type {
  ChromeConfirmAnswerResult,
  ChromeConfirmRequest,
  ChromeConfirmResult,
} from './confirmation.ts';
import type { ChromeDeskPause } from './display.ts';
import type {
  ChromeBridgeInstallResult,
  ChromeBridgeStatus,
  ChromeBridgeSwitchResult,
} from './link/status.ts';

export type ChromeOpenExtensionSettingsResult =
  | { readonly ok: true }
  | { readonly ok: false; readonly code: 'not-connected' | 'unsupported' | 'unavailable' };

/** Actions that the user can choose for a session that waits for them. */
export const CHROME_PAUSE_ACTIONS = ['resume', 'stop', 'focus'] as const;

export type ChromePauseControlResult =
  | { readonly ok: true }
  | { readonly ok: false; readonly code: 'unknown' | 'invalid' | 'unavailable' };

export interface ChromeConfirmState {
  readonly pending: readonly ChromeConfirmRequest[];
  readonly settled: readonly ChromeConfirmResult[];
  readonly paused: readonly ChromeDeskPause[];
}

const ask = <Arguments extends readonly unknown[], Answer>(
  request: string,
  count: ArgumentCount<Arguments>,
) => pageRequest<Arguments, Answer>(`ravk-desktop:${request}`, 'harness-page', count);

/** Requests with which the settings page sets up the connection to Chrome. */
export const chromeBridgeRequests = {
  status: ask<[], ChromeBridgeStatus>('chrome-bridge-status', 0),
  install: ask<[], ChromeBridgeInstallResult>('chrome-bridge-install', 0),
  revealExtensionDirectory: ask<[], { readonly ok: boolean }>('chrome-bridge-reveal', 0),
  switchProfile: ask<[profile: { readonly profileId: string }], ChromeBridgeSwitchResult>(
    'chrome-bridge-switch-profile',
    1,
  ),
  renameProfile: ask<
    [profile: { readonly profileId: string; readonly name: string }],
    ChromeBridgeSwitchResult
  >('chrome-bridge-rename-profile', 1),
  openExtensionSettings: ask<[], ChromeOpenExtensionSettingsResult>('chrome-bridge-settings', 0),
} as const;

export const chromeBridgeChanged = pagePush<[status: ChromeBridgeStatus]>(
  'ravk-desktop:chrome-bridge-changed',
);

/** Requests with which the user answers the agent's questions and ends pauses. */
export const chromeConfirmRequests = {
  state: ask<[], ChromeConfirmState>('chrome-confirm-state', 0),
  answer: ask<
    [answer: { readonly id: string; readonly answer: string }],
    ChromeConfirmAnswerResult
  >('chrome-confirm-answer', 1),
  control: ask<
    [control: { readonly sessionId: string; readonly action: string }],
    ChromePauseControlResult
  >('chrome-confirm-control', 1),
} as const;

/** Tells the page to request the state again. */
export const chromeConfirmChanged = pagePush('ravk-desktop:chrome-confirm-changed');
