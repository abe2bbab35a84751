import { join } from 'node:path';
import { showUnexpectedError } from '../errors.ts';
import type { House } from '../house.ts';
import { iconName } from '../process/installation.ts';
import { menuCommandTexts } from '../texts.ts';
import { showApp } from './texts.ts';

/** On Windows a closed window is only hidden. This is the way back to it, and the way to quit. */
export function ensureTray(house: House): void {
  const { platform, environment } = house;
  if (platform.presentedSystem !== 'win32') return;
  const { productName } = environment.identity;
  const locale = house.locale();
  const restoreMainWindow = () => {
    if (!house.quitting())
      house.window.showAgain().catch((error) => showUnexpectedError(house, error));
  };
  const hide = platform.showTray({
    iconPath: join(platform.application.resourcesDirectory, iconName(platform)),
    tooltip: productName,
    items: [
      { label: showApp[locale].replace('{product}', () => productName), run: restoreMainWindow },
      'separator',
      { label: menuCommandTexts.quit[locale], run: platform.application.quit },
    ],
    onClick: restoreMainWindow,
  });
  house.quitSteps.atOnce.push(hide);
}
