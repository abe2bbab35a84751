import { windowBackground } from '../../common/brand.ts';
import { watchHarnessPreferences } from '../../harness/index.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { Ground } from '../ground.ts';
import type { WindowsMenu } from '../menus/windows-menu.ts';
import { ravkHomePath } from '../paths.ts';
import { harnessThemePreference } from '../preferences.ts';

/** Lets what is around a page look as the page does. */
export function applyWindowChromeTheme(
  window: DesktopWindow,
  menu: WindowsMenu | undefined,
  isDark: boolean,
  background = windowBackground(isDark),
): void {
  window.setLook({ dark: isDark, background });
  menu?.setDark(isDark);
}

/**
 * The person chooses the theme on the agent's page, which keeps it in the harness's home. Whoever calls
 * the answer has just found that home in order.
 */
export function createThemeKeeper(ground: Ground): () => void {
  let stop = () => {};
  ground.quitSteps.atOnce.push(() => stop());
  const take = () => ground.platform.theme.setSource(harnessThemePreference(ground));
  return () => {
    stop();
    take();
    stop = watchHarnessPreferences(ravkHomePath(ground), take);
  };
}
