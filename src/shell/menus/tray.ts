import { join } from 'node:path';
import type { AppContext } from '../context.ts';
import { showUnexpectedError } from '../errors.ts';
import { iconName } from '../installation.ts';
import { harnessLocale } from '../preferences.ts';
import { menuCommandTexts } from '../texts.ts';
import { showApp } from './texts.ts';

/** On Windows a closed window is only hidden. This is the way back to it, and the way to quit. */
export function ensureTray(app: AppContext): void {
  const { platform, environment } = app;
  if (platform.presentedSystem !== 'win32') return;
  const { productName } = environment.identity;
  const locale = harnessLocale(app);
  const restoreMainWindow = () => {
    if (!app.quitting) app.window.showAgain().catch((error) => showUnexpectedError(app, error));
  };
  platform.showTray({
    iconPath: join(platform.application.resourcesDirectory, iconName(platform)),
    tooltip: productName,
    items: [
      { label: showApp[locale].replace('{product}', () => productName), run: restoreMainWindow },
      'separator',
      { label: menuCommandTexts.quit[locale], run: platform.application.quit },
    ],
    onClick: restoreMainWindow,
  });
}
