import { showAbout } from '../about.ts';
import type { Basics } from '../basics.ts';
import { desktopMenuRequests } from '../channels.ts';
import type { AppContext } from '../context.ts';
import { registerWindowsMenuRequests } from '../windows-menu.ts';
import { createMenuCommands, isDesktopMenuCommand, isZoomMenuCommand } from './commands.ts';

/** The ways to the app's own commands. */
export function startMenus(app: AppContext, { requests }: Basics): void {
  const { executeDesktopMenuCommand } = createMenuCommands(app, {
    showAbout: () => showAbout(app),
  });

  requests.handle(desktopMenuRequests.run, async ([command]) => {
    if (!isDesktopMenuCommand(command)) {
      throw new Error(`Unknown ${app.environment.identity.productName} menu command.`);
    }
    // The menu has the keyboard, and what the command opens needs it.
    if (!isZoomMenuCommand(command)) app.window.raise('user');
    const zoomFactor = await executeDesktopMenuCommand(command);
    return zoomFactor === undefined ? { ok: true } : { ok: true, zoomFactor };
  });
  registerWindowsMenuRequests(app, requests);
  requests.handle(desktopMenuRequests.readZoom, () => ({
    zoomFactor: app.window.current?.page.zoomFactor ?? 1,
  }));
}
