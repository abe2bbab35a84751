import { showAbout as showAboutOnPage } from './channels.ts';
import type { AppContext } from './context.ts';
import { bundledHarnessVersion } from './installation.ts';
import { harnessLocale } from './preferences.ts';
import { aboutText, aboutTexts } from './texts.ts';

/** Tells which versions run: on the main window's page, or in a box of its own while there is none. */
export async function showAbout(app: AppContext): Promise<void> {
  const { platform, environment, window } = app;
  const { version, directory } = platform.application;
  const { productName } = environment.identity;
  const locale = harnessLocale(app);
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
  if (answer === 0) await app.updates.checkForUpdatesFromMenu();
}
