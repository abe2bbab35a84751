import { join } from 'node:path';
import { fillIn } from '../../common/language.ts';
import type { AppServices } from '../app-services.ts';
import { showUnexpectedError } from '../errors.ts';
import { iconName } from '../process/installation.ts';
import { menuCommandTexts } from '../texts.ts';
import { showApp } from './texts.ts';

/**
 * Shows the tray icon on Windows, where closing the window only hides it. Its menu opens the window
 * again and quits the app.
 */
export function ensureTray(services: AppServices): void {
  const { platform, environment } = services;
  if (platform.presentedSystem !== 'win32') return;
  const { productName } = environment.identity;
  const locale = services.locale();
  const restoreMainWindow = () => {
    if (!services.quitting())
      services.window.restoreMainWindow().catch((error) => showUnexpectedError(services, error));
  };
  const hide = platform.showTray({
    iconPath: join(platform.application.resourcesDirectory, iconName(platform)),
    tooltip: productName,
    items: [
      { label: fillIn(showApp[locale], { product: productName }), run: restoreMainWindow },
      'separator',
      { label: menuCommandTexts.quit[locale], run: platform.application.quit },
    ],
    onClick: restoreMainWindow,
  });
  services.quitSteps.synchronous.push(hide);
}
