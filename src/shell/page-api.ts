import type { Acknowledgement, STARTUP_FAILURE_ACTIONS } from '../account/page-api.ts';
import type { Language } from '../common/language.ts';
import { pagePush, pageRequest } from '../common/page-channel.ts';
import type { StartupFailureViewModel } from './startup-failure/view.ts';

export type StorageEntry = readonly [key: string, value: string];

/** One change that a page made to its local storage. */
export type DesktopStorageAction =
  | { readonly type: 'set'; readonly key: string; readonly val: string }
  | { readonly type: 'remove'; readonly key: string }
  | { readonly type: 'clear' };

/** State of the automations' migration, which the agent's page shows. */
export interface AutomationMigrationNotice {
  /** True if the automations still have the old storage format. The next launch tries again. */
  readonly retryPending: boolean;
}

/** Language of the interface, in the form that the agent's page expects. */
export interface LocaleBootstrap {
  readonly languages: readonly string[];
  readonly preference: null;
}

/** Commands of the app's menus. */
export const desktopMenuCommands = [
  'restart-harness',
  'show-harness-log',
  'check-for-updates',
  'toggle-settings',
  'export-session',
  'sign-out',
  'undo',
  'redo',
  'cut',
  'copy',
  'paste',
  'select-all',
  'reload',
  'toggle-devtools',
  'zoom-reset',
  'zoom-in',
  'zoom-out',
  'toggle-fullscreen',
  'export-diagnostics',
  'about',
  'quit',
] as const;
export type DesktopMenuCommand = (typeof desktopMenuCommands)[number];

export const desktopMenuRequests = {
  /** Runs a menu command. A zoom command returns the new zoom factor, where 1 is 100 %. */
  run: pageRequest<
    [command: DesktopMenuCommand],
    Acknowledgement & { readonly zoomFactor?: number }
  >('desktop-menu:run', 'menu', 1),
  readZoom: pageRequest<[], { readonly zoomFactor: number }>('desktop-menu:read-zoom', 'menu'),
  /** Returns the commands that have no effect at the moment. */
  readUnavailable: pageRequest<[], readonly DesktopMenuCommand[]>(
    'desktop-menu:read-unavailable',
    'menu',
  ),
} as const;

/** Requests of the app's menu in the window, which only Windows has. */
export const windowsMenuRequests = {
  /** Resizes the menu's view, which is only as large as the open or closed menu. */
  setOpen: pageRequest<[open: boolean], Acknowledgement>(
    'desktop-menu:set-open',
    'windows-menu-page',
    1,
  ),
} as const;
export const closeWindowsMenu = pagePush('desktop-menu:close');
export const windowsMenuThemeChanged = pagePush<[dark: boolean]>('desktop-menu:theme');

/** Tells the agent's page to open its settings, or to close them. */
export const settingsToggled = pagePush('desktop-menu:toggle-settings');
/** Tells the agent's page to show or hide its sidebar. */
export const sidebarToggled = pagePush('desktop-menu:toggle-sidebar');

/** Versions that the "About" dialog shows. */
export interface AboutInfo {
  readonly desktopVersion: string;
  readonly harnessVersion: string;
  readonly locale: Language;
}

export const showAboutOnPage = pagePush<[info: AboutInfo]>('desktop-menu:about');

export const STARTUP_FAILURE_KINDS = [
  'backup-refused',
  'startup-timeout',
  'harness-exit',
  'renderer-crash',
  'frontend-boot',
  'profile-config',
  'unknown',
] as const;

/** Result of an action on the startup failure page, with an optional message for the user. */
export interface ActionOutcome extends Acknowledgement {
  readonly message?: string;
  readonly tone?: 'info' | 'error';
}

export type StartupFailureAction = (typeof STARTUP_FAILURE_ACTIONS)[number];

export const desktopRequests = {
  changeStorage: pageRequest<[change: DesktopStorageAction], void>(
    'harness:change-storage',
    'shown-page',
    1,
  ),
  readLocale: pageRequest<[], LocaleBootstrap>('locale:read', 'locale'),
  /** Reports that the user has chosen another language in the page. */
  changeLocale: pageRequest<[locale: unknown], void>('locale:change', 'main-window', 1),
  restartHarness: pageRequest<[], Acknowledgement>('harness:restart', 'main-window-any-frame'),
  openPath: pageRequest<[path: string], Acknowledgement>('harness:open-path', 'main-window', 1),
  /** Returns null if the user cancelled the dialog. */
  pickDirectory: pageRequest<[], string | null>('harness:pick-directory', 'directory-picker'),
  automationMigration: pageRequest<[], AutomationMigrationNotice>(
    'harness:automation-migration',
    'main-window',
  ),
  showLog: pageRequest<[], void>('harness:show-log', 'main-window'),
  /** Reports that the agent's page failed to start, with its error text. */
  reportBootFailure: pageRequest<[text: string], Acknowledgement>(
    'harness:boot-failure',
    'main-window',
    1,
  ),
} as const;

/** Requests for the window's frame, and for the menu that lies over the page on Windows. */
export const titlebarRequests = {
  closeMenu: pageRequest<[], Acknowledgement>('desktop-titlebar:close-menu', 'main-window'),
  /**
   * Sets the colors of the window's frame. The background is a color such as "#f8f8f6", or empty if
   * the page has none.
   */
  setTheme: pageRequest<[dark: boolean, background: string], Acknowledgement>(
    'desktop-titlebar:set-theme',
    'main-window',
    2,
  ),
} as const;

export const startupFailureRequests = {
  model: pageRequest<[], StartupFailureViewModel | undefined>(
    'startup-failure:model',
    'splash-page',
  ),
  action: pageRequest<[action: StartupFailureAction], ActionOutcome>(
    'startup-failure:action',
    'splash-page',
    1,
    { ok: false },
  ),
} as const;

/** Returns the session that the user opened by clicking a notification, or null. */
export const automationRequests = {
  takePendingSession: pageRequest<[], string | null>(
    'automation:take-pending-session',
    'main-window',
  ),
} as const;
export const questionRequests = {
  takePendingSession: pageRequest<[], string | null>(
    'question:take-pending-session',
    'main-window',
  ),
} as const;

/** Tells the page to ask for the session that it should open. */
export const openAutomationSession = pagePush('automation:open-session');
export const openQuestionSession = pagePush('question:open-session');

/** Release notes of the installed version, as Markdown. At least one of the texts is present. */
export interface WhatsNewNotice {
  readonly version: string;
  readonly zh: string | null;
  readonly en: string | null;
}

export const whatsNewRequests = {
  read: pageRequest<[], WhatsNewNotice | null>('whats-new:read', 'main-window'),
  acknowledge: pageRequest<[version: string], boolean>('whats-new:acknowledge', 'main-window', 1),
} as const;

/** Texts of the import page, in the user's language. */
export interface WebImportViewModel {
  readonly locale: Language;
  readonly brand: string;
  readonly badge: string;
  readonly heading: string;
  readonly summary: string;
  /** One line for each kind of data that was found. */
  readonly stats: readonly string[];
  /** Names of the community plugins. */
  readonly plugins: readonly string[];
  readonly pluginsLabel?: string;
  readonly safetyNote: string;
  readonly primaryLabel: string;
  readonly primaryBusyLabel: string;
  readonly secondaryLabel: string;
  /** Reason why the last attempt failed. */
  readonly notice?: string;
}

/** The user's decision about the data of the web version. */
export const WEB_IMPORT_ANSWERS = ['import', 'skip'] as const;
export type WebImportAnswer = (typeof WEB_IMPORT_ANSWERS)[number];

export const webImportRequests = {
  action: pageRequest<[answer: WebImportAnswer], Acknowledgement>(
    'web-import:action',
    'web-import-page',
    1,
    { ok: false },
  ),
} as const;

/** Reports the current step of the import. */
export const webImportProgress = pagePush<[line: string]>('web-import:progress');
