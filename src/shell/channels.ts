import type { Acknowledgement, STARTUP_FAILURE_ACTIONS } from '../account/channels.ts';
import type { Language } from '../common/language.ts';
import { pagePush, pageRequest } from '../common/page-channel.ts';
import type { StartupFailureViewModel } from './startup-failure/view.ts';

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

/** The language of the interface, in the form in which pages look for theirs. */
export interface LocaleBootstrap {
  readonly languages: readonly string[];
  readonly preference: null;
}

/** Everything that the app's menus have it do. */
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
  /** A zoom command answers the factor that came of it; 1 is 100 %. */
  run: pageRequest<
    [command: DesktopMenuCommand],
    Acknowledgement & { readonly zoomFactor?: number }
  >('desktop-menu:run', 'menu', 1),
  readZoom: pageRequest<[], { readonly zoomFactor: number }>('desktop-menu:read-zoom', 'menu'),
  /** The commands that would do nothing now. */
  readUnavailable: pageRequest<[], readonly DesktopMenuCommand[]>(
    'desktop-menu:read-unavailable',
    'menu',
  ),
} as const;

/** Of the app's menu in the window, on Windows. */
export const windowsMenuRequests = {
  /** The view of the menu is as large as what the page shows in it. */
  setOpen: pageRequest<[open: boolean], Acknowledgement>(
    'desktop-menu:set-open',
    'windows-menu-page',
    1,
  ),
} as const;
export const closeWindowsMenu = pagePush('desktop-menu:close');
export const windowsMenuThemeChanged = pagePush<[dark: boolean]>('desktop-menu:theme');

/** The agent's page opens its settings, or goes back from them. */
export const settingsToggled = pagePush('desktop-menu:toggle-settings');
/** The agent's page shows its sidebar, or hides it. */
export const sidebarToggled = pagePush('desktop-menu:toggle-sidebar');

/** Which versions run. */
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

/** What came of an action on the failure page, where there is something to say of it. */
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
  /** The language that the person has chosen in the page. */
  changeLocale: pageRequest<[locale: unknown], void>('locale:change', 'main-window', 1),
  restartHarness: pageRequest<[], Acknowledgement>('harness:restart', 'main-window-any-frame'),
  openPath: pageRequest<[path: string], Acknowledgement>('harness:open-path', 'main-window', 1),
  /** Null when the person cancelled. */
  pickDirectory: pageRequest<[], string | null>('harness:pick-directory', 'directory-picker'),
  automationMigration: pageRequest<[], AutomationMigrationNotice>(
    'harness:automation-migration',
    'main-window',
  ),
  showLog: pageRequest<[], void>('harness:show-log', 'main-window'),
  /** The agent's page cannot begin, and says why. */
  reportBootFailure: pageRequest<[text: string], Acknowledgement>(
    'harness:boot-failure',
    'main-window',
    1,
  ),
} as const;

/** For what is around the page, and on Windows over it. */
export const titlebarRequests = {
  closeMenu: pageRequest<[], Acknowledgement>('desktop-titlebar:close-menu', 'main-window'),
  /** How the page looks. Its background is a colour such as "#f8f8f6", or empty where it has none. */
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

/** What people want to see after a click on a notification, or null. */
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

/** The page has a session to ask for. */
export const openAutomationSession = pagePush('automation:open-session');
export const openQuestionSession = pagePush('question:open-session');

/** What the app's version brings, as Markdown; at least one of the texts is there. */
export interface WhatsNewNotice {
  readonly version: string;
  readonly zh: string | null;
  readonly en: string | null;
}

export const whatsNewRequests = {
  read: pageRequest<[], WhatsNewNotice | null>('whats-new:read', 'main-window'),
  acknowledge: pageRequest<[version: string], boolean>('whats-new:acknowledge', 'main-window', 1),
} as const;

/** What the import page draws: every text of it in the person's language. */
export interface WebImportViewModel {
  readonly locale: Language;
  readonly brand: string;
  readonly badge: string;
  readonly heading: string;
  readonly summary: string;
  /** What was found, one line each. */
  readonly stats: readonly string[];
  /** The names of the community plugins. */
  readonly plugins: readonly string[];
  readonly pluginsLabel?: string;
  readonly safetyNote: string;
  readonly primaryLabel: string;
  readonly primaryBusyLabel: string;
  readonly secondaryLabel: string;
  /** Why the last attempt failed. */
  readonly notice?: string;
}

/** Whether the data of the web version comes along. */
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

/** What the import does now. */
export const webImportProgress = pagePush<[line: string]>('web-import:progress');
