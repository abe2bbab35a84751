import { isOneOf } from '../../common/records.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import type { Diagnostics } from '../diagnostics/diagnostics.ts';
import { showProblem, showUnexpectedError } from '../errors.ts';
import { type DesktopMenuCommand, desktopMenuCommands, settingsToggled } from '../page-api.ts';
import { deskLogFilePath } from '../paths.ts';
import type { Updates } from '../subsystems/updates.ts';
import { showAbout } from '../versions/about.ts';
import { openSessionExport } from './session-export.ts';
import { logNotRevealed } from './texts.ts';

/** Commands that act on the main window. */
const WINDOW_COMMANDS = {
  undo: ({ page }) => page.edit('undo'),
  redo: ({ page }) => page.edit('redo'),
  cut: ({ page }) => page.edit('cut'),
  copy: ({ page }) => page.edit('copy'),
  paste: ({ page }) => page.edit('paste'),
  'select-all': ({ page }) => page.edit('selectAll'),
  reload: ({ page }) => page.reload(),
  'toggle-devtools': ({ page }) => page.toggleDevTools(),
  'toggle-fullscreen': (window) => window.setFullScreen(!window.fullScreen),
  'zoom-reset': ({ page }) => page.zoom('reset'),
  'zoom-in': ({ page }) => page.zoom('in'),
  'zoom-out': ({ page }) => page.zoom('out'),
} as const satisfies Partial<
  Readonly<Record<DesktopMenuCommand, (window: DesktopWindow) => unknown>>
>;
type WindowCommand = keyof typeof WINDOW_COMMANDS;

/** Commands that do not depend on the window. */
export type AppCommand = Exclude<DesktopMenuCommand, WindowCommand>;

/** Commands that need a signed-in user. */
const FOR_SIGNED_IN: readonly DesktopMenuCommand[] = [
  'restart-harness',
  'toggle-settings',
  'sign-out',
];

/** Services that only menus need, in addition to `AppServices`. */
export interface MenuServices {
  readonly updates: Updates;
  readonly diagnostics: Diagnostics;
}

export interface MenuCommands {
  /** Returns the commands that have no effect at the moment. */
  unavailable(): readonly DesktopMenuCommand[];
  /** Runs a command. Resolves when its result is visible. */
  run(command: AppCommand): Promise<void>;
  /**
   * Runs any menu command. Does nothing without a main window. A zoom command returns the page's
   * new zoom factor.
   */
  executeDesktopMenuCommand(command: DesktopMenuCommand): Promise<number | undefined>;
}

export function isDesktopMenuCommand(value: unknown): value is DesktopMenuCommand {
  return isOneOf(desktopMenuCommands, value);
}

export function isZoomMenuCommand(command: DesktopMenuCommand): boolean {
  return command.startsWith('zoom-');
}

function isWindowCommand(command: DesktopMenuCommand): command is WindowCommand {
  return command in WINDOW_COMMANDS;
}

export function createMenuCommands(
  services: AppServices,
  { updates, diagnostics }: MenuServices,
): MenuCommands {
  const { platform, harness, window: mainWindow, account } = services;
  const appCommands: Readonly<Record<AppCommand, () => unknown>> = {
    'restart-harness': () => harness.restart(),
    'show-harness-log': () => showDeskLog(services),
    'check-for-updates': () => updates.checkForUpdatesFromMenu(),
    'toggle-settings': () => mainWindow.push(settingsToggled),
    'export-session': () => openSessionExport(services),
    // Not awaited, because these two ask the user a question.
    'sign-out': () => void account.signOutAndReturnToGate(),
    'export-diagnostics': () =>
      void diagnostics
        .exportDiagnosticsFromMenu()
        .catch((error) => showUnexpectedError(services, error)),
    about: () => showAbout(services, updates),
    quit: () => platform.application.quit(),
  };

  return Object.freeze<MenuCommands>({
    unavailable: () => (services.wall.admitted ? [] : FOR_SIGNED_IN),
    async run(command) {
      await appCommands[command]();
    },
    async executeDesktopMenuCommand(command) {
      const window = mainWindow.current;
      if (!window) return undefined;
      if (isWindowCommand(command)) await WINDOW_COMMANDS[command](window);
      else await appCommands[command]();
      return isZoomMenuCommand(command) ? window.page.zoomFactor : undefined;
    },
  });
}

/** Shows the log in the file manager, or tells the user where it is. */
export async function showDeskLog(services: AppServices): Promise<void> {
  const path = deskLogFilePath(services);
  const failure = await services.platform.revealPath(path);
  if (!failure) return;
  services.log(`[desktop] the file manager did not show the log: ${failure}`);
  const options = { detail: path, owner: services.window.current };
  await showProblem(services, logNotRevealed[services.locale()], options);
}
