import { type Language, menuLocaleOf } from '../../common/language.ts';
import { showAbout } from '../about.ts';
import type { Basics } from '../basics.ts';
import { desktopMenuRequests, desktopRequests } from '../channels.ts';
import type { AppContext } from '../context.ts';
import { showUnexpectedError } from '../errors.ts';
import { registerWindowsMenuRequests } from '../windows-menu.ts';
import { applicationMenus } from './application-menu.ts';
import {
  type AppCommand,
  createMenuCommands,
  isDesktopMenuCommand,
  isZoomMenuCommand,
} from './commands.ts';

/** The ways to the app's own commands, which speak the language of the agent's page. */
export function startMenus(app: AppContext, { requests, locale }: Basics): void {
  const { platform, environment } = app;
  const { productName } = environment.identity;
  const { run, executeDesktopMenuCommand } = createMenuCommands(app, {
    showAbout: () => showAbout(app),
  });
  /** Kept until the page says otherwise, whatever other texts speak by now. */
  let menuLocale: Language;

  function installMenu(language: Language): void {
    menuLocale = language;
    const runAndReport = (command: AppCommand) =>
      void run(command).catch((error) => showUnexpectedError(app, error));
    platform.setApplicationMenu(
      applicationMenus({
        locale: language,
        system: platform.presentedSystem,
        productName,
        run: runAndReport,
      }),
    );
  }

  installMenu(locale());
  requests.handle(desktopRequests.changeLocale, ([value]) => {
    const language = menuLocaleOf(value);
    if (language && language !== menuLocale) installMenu(language);
  });

  requests.handle(desktopMenuRequests.run, async ([command]) => {
    if (!isDesktopMenuCommand(command)) throw new Error(`Unknown ${productName} menu command.`);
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
