import type { AppServices } from '../app-services.ts';
import { showAboutOnPage } from '../page-api.ts';
import { bundledHarnessVersion } from '../process/installation.ts';
import type { Updates } from '../subsystems/updates.ts';
import { aboutText, aboutTexts } from '../texts.ts';

/**
 * Shows the versions of the app and the harness, in the main window's page or in a message box if
 * there is none.
 */
export async function showAbout(services: AppServices, updates: Updates): Promise<void> {
  const { platform, environment, window } = services;
  const { version, directory } = platform.application;
  const { productName } = environment.identity;
  const locale = services.locale();
  const harnessVersion = bundledHarnessVersion(directory) ?? aboutTexts.unknown[locale];

  if (window.current?.page.address) {
    window.raise('user');
    window.push(showAboutOnPage, { desktopVersion: version, harnessVersion, locale });
    return;
  }
  const lines = aboutText(productName, version, harnessVersion, locale);
  const answer = await platform.dialogs.showMessage(
    {
      title: productName,
      message: lines.title,
      detail: `${lines.desktopLine}\n${lines.harnessLine}\n\n${lines.hint}`,
      buttons: [aboutTexts.checkInBox[locale], aboutTexts.close[locale]],
      defaultIndex: 1,
      cancelIndex: 1,
    },
    window.current,
  );
  if (answer === 0) await updates.checkForUpdatesFromMenu();
}
