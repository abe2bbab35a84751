import { type Language, menuLocaleOf } from '../../common/language.ts';
import type { AppServices } from '../app-services.ts';
import { showUnexpectedError } from '../errors.ts';
import { desktopMenuRequests, desktopRequests } from '../page-api.ts';
import { configureApplicationLocale } from '../preferences.ts';
import { applicationMenus } from './application-menu.ts';
import {
  type AppCommand,
  createMenuCommands,
  isDesktopMenuCommand,
  isZoomMenuCommand,
  type MenuServices,
} from './commands.ts';
import { registerWindowsMenuRequests } from './windows-menu.ts';

/** Installs the application menu, the shortcuts and the requests of the menu in the window. */
export function startMenus(services: AppServices, menuServices: MenuServices): void {
  const { platform, environment, window, requests, locale } = services;
  const { productName } = environment.identity;
  const { run, unavailable, executeDesktopMenuCommand } = createMenuCommands(
    services,
    menuServices,
  );
  /** Language of the menu. Changes only when the page reports another one. */
  let menuLocale: Language;

  const runAndReport = (command: AppCommand) =>
    void run(command).catch((error) => showUnexpectedError(services, error));

  function installMenu(language: Language): void {
    menuLocale = language;
    platform.setApplicationMenu(
      applicationMenus({
        locale: language,
        system: platform.presentedSystem,
        productName,
        unavailable,
        run: runAndReport,
      }),
    );
  }

  installMenu(locale());
  window.shortcuts.u = () => runAndReport('check-for-updates');
  requests.handle(desktopRequests.changeLocale, ([value]) => {
    const language = menuLocaleOf(value);
    if (!language || language === menuLocale) return;
    installMenu(language);
    window.windowsMenu?.setLanguage(language);
    configureApplicationLocale(services, language);
  });

  requests.handle(desktopMenuRequests.run, async ([command]) => {
    if (!isDesktopMenuCommand(command)) throw new Error(`Unknown ${productName} menu command.`);
    // Takes the focus from the menu, because what the command opens needs it.
    if (!isZoomMenuCommand(command)) window.raise('user');
    const zoomFactor = await executeDesktopMenuCommand(command);
    return zoomFactor === undefined ? { ok: true } : { ok: true, zoomFactor };
  });
  registerWindowsMenuRequests(services);
  requests.handle(desktopMenuRequests.readUnavailable, unavailable);
  requests.handle(desktopMenuRequests.readZoom, () => ({
    zoomFactor: window.current?.page.zoomFactor ?? 1,
  }));
}
