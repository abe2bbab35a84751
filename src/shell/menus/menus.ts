import type { Basics } from '../basics.ts';
import { desktopMenuRequests } from '../channels.ts';
import type { AppContext } from '../context.ts';
import { createMenuCommands, isDesktopMenuCommand } from './commands.ts';

/** The ways to the app's own commands. */
export function startMenus(app: AppContext, { requests }: Basics): void {
  const { executeDesktopMenuCommand } = createMenuCommands(app, { showAbout: async () => {} });

  requests.handle(desktopMenuRequests.run, async ([command]) => {
    if (!isDesktopMenuCommand(command)) {
      throw new Error(`Unknown ${app.environment.identity.productName} menu command.`);
    }
    const zoomFactor = await executeDesktopMenuCommand(command);
    return zoomFactor === undefined ? { ok: true } : { ok: true, zoomFactor };
  });
  requests.handle(desktopMenuRequests.readZoom, () => ({
    zoomFactor: app.window.current?.page.zoomFactor ?? 1,
  }));
}
