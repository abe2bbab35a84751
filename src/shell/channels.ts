import type { Acknowledgement, STARTUP_FAILURE_ACTIONS } from '../account/channels.ts';
import { pageRequest } from '../common/page-channel.ts';
import type { StartupFailureViewModel } from './startup-failure-view.ts';

export type StorageEntry = readonly [key: string, value: string];

/** One change that a page made to its local storage. */
export type DesktopStorageAction =
  | { readonly type: 'set'; readonly key: string; readonly val: string }
  | { readonly type: 'remove'; readonly key: string }
  | { readonly type: 'clear' };

/** What the agent's page tells on its automations. */
export interface AutomationMigrationNotice {
  /** They are still in the form of an earlier harness; the next launch tries again. */
  readonly retryPending: boolean;
}

export const STARTUP_FAILURE_KINDS = [
  'backup-refused',
  'startup-timeout',
  'harness-exit',
  'renderer-crash',
  'frontend-boot',
  'profile-config',
  'unknown',
] as const;

export type StartupFailureAction = (typeof STARTUP_FAILURE_ACTIONS)[number];

export const desktopRequests = {
  changeStorage: pageRequest<[change: DesktopStorageAction], void>(
    'harness:change-storage',
    'main-window',
  ),
  restartHarness: pageRequest<[], Acknowledgement>('harness:restart', 'main-window-any-frame'),
  openPath: pageRequest<[path: string], Acknowledgement>('harness:open-path', 'main-window'),
  /** Null when the person cancelled. */
  pickDirectory: pageRequest<[], string | null>('harness:pick-directory', 'directory-picker'),
  automationMigration: pageRequest<[], AutomationMigrationNotice>(
    'harness:automation-migration',
    'main-window',
  ),
  showLog: pageRequest<[], void>('harness:show-log', 'main-window'),
} as const;

export const startupFailureRequests = {
  model: pageRequest<[], StartupFailureViewModel | undefined>(
    'startup-failure:model',
    'splash-page',
  ),
  action: pageRequest<[action: StartupFailureAction], Acknowledgement>(
    'startup-failure:action',
    'splash-page',
    { ok: false },
  ),
} as const;
