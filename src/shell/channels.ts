import { pageRequest } from '../common/page-channel.ts';
import type { StartupFailureViewModel } from './startup-failure.ts';

export type StorageEntry = readonly [key: string, value: string];

/** One change that a page made to its local storage. */
export type DesktopStorageAction =
  | { readonly type: 'set'; readonly key: string; readonly val: string }
  | { readonly type: 'remove'; readonly key: string }
  | { readonly type: 'clear' };

export interface ActionResult {
  readonly ok: boolean;
}

/** What the start-up failure page offers, in the order of its buttons. */
export const STARTUP_FAILURE_ACTIONS = ['retry', 'quit'] as const;
export type StartupFailureAction = (typeof STARTUP_FAILURE_ACTIONS)[number];

export const CHANGE_STORAGE_CHANNEL = pageRequest<[change: DesktopStorageAction], void>(
  'harness:change-storage',
  'main-window',
);
export const RESTART_HARNESS_CHANNEL = pageRequest<[], ActionResult>(
  'harness:restart',
  'main-window-any-frame',
);
export const OPEN_PATH_CHANNEL = pageRequest<[path: string], ActionResult>(
  'harness:open-path',
  'main-window',
);
/** Null when the person cancelled. */
export const PICK_DIRECTORY_CHANNEL = pageRequest<[], string | null>(
  'harness:pick-directory',
  'directory-picker',
);

export const STARTUP_FAILURE_MODEL_CHANNEL = pageRequest<[], StartupFailureViewModel | undefined>(
  'startup-failure:model',
  'splash-page',
);
export const STARTUP_FAILURE_ACTION_CHANNEL = pageRequest<
  [action: StartupFailureAction],
  ActionResult
>('startup-failure:action', 'splash-page', { ok: false });
