import { isOneOf } from '../../common/records.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import { type DesktopMenuCommand, desktopMenuCommands, settingsToggled } from '../channels.ts';
import type { AppContext } from '../context.ts';
import { showUnexpectedError } from '../errors.ts';
import { deskLogFilePath } from '../harness-launch.ts';
import { openSessionExport } from './session-export.ts';

/** From the level of now to the next. */
const ZOOM = {
  'zoom-reset': () => 0,
  'zoom-in': (level: number) => Math.min(level + 0.5, 3),
  'zoom-out': (level: number) => Math.max(level - 0.5, -3),
} as const;
type ZoomCommand = keyof typeof ZOOM;

export interface MenuCommandsOptions {
  readonly showAbout: () => Promise<void>;
}

export interface MenuCommands {
  /**
   * Does it on the main window, and nothing without one. Settles when what the person waits for is
   * done, with the page's zoom factor after a command that zooms.
   */
  executeDesktopMenuCommand(command: DesktopMenuCommand): Promise<number | undefined>;
}

export function isDesktopMenuCommand(value: unknown): value is DesktopMenuCommand {
  return isOneOf(desktopMenuCommands, value);
}

export function isZoomMenuCommand(command: DesktopMenuCommand): command is ZoomCommand {
  return command in ZOOM;
}

export function createMenuCommands(
  app: AppContext,
  { showAbout }: MenuCommandsOptions,
): MenuCommands {
  const reportError = (error: unknown) => showUnexpectedError(app, error);

  const actions: Readonly<
    Record<Exclude<DesktopMenuCommand, ZoomCommand>, (window: DesktopWindow) => unknown>
  > = {
    'restart-harness': () => app.harness.restart(),
    'show-harness-log': () => showDeskLog(app),
    'check-for-updates': () => app.updates.checkForUpdatesFromMenu(),
    'toggle-settings': ({ page }) => page.push(settingsToggled),
    'export-session': () => openSessionExport(app),
    // They ask the person something, who may take their time.
    'sign-out': () => void app.account.signOutAndReturnToGate(),
    'export-diagnostics': () => void app.diagnostics.exportDiagnosticsFromMenu().catch(reportError),
    undo: ({ page }) => page.edit('undo'),
    redo: ({ page }) => page.edit('redo'),
    cut: ({ page }) => page.edit('cut'),
    copy: ({ page }) => page.edit('copy'),
    paste: ({ page }) => page.edit('paste'),
    'select-all': ({ page }) => page.edit('selectAll'),
    reload: ({ page }) => page.reload(),
    'toggle-devtools': ({ page }) => page.toggleDevTools(),
    'toggle-fullscreen': (window) => window.setFullScreen(!window.fullScreen),
    about: showAbout,
    quit: () => app.platform.application.quit(),
  };

  return Object.freeze({
    async executeDesktopMenuCommand(command: DesktopMenuCommand) {
      const window = app.window.current;
      if (!window) return undefined;
      if (!isZoomMenuCommand(command)) {
        await actions[command](window);
        return undefined;
      }
      app.window.setZoomLevel(ZOOM[command](window.page.zoomLevel));
      return window.page.zoomFactor;
    },
  });
}

export async function showDeskLog(app: AppContext): Promise<void> {
  const failure = await app.platform.revealPath(deskLogFilePath(app));
  if (failure) throw new Error(failure);
}
