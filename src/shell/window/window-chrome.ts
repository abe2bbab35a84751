import { windowBackground } from '../../common/brand.ts';
import { watchHarnessPreferences } from '../../harness/index.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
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
  window.setColors({ dark: isDark, background });
  menu?.setDark(isDark);
}

/**
 * The person chooses the theme on the agent's page, which keeps it in the harness's home. Whoever calls
 * the answer has just found that home in order.
 */
export function createThemeSync(core: CoreServices): () => void {
  let stop = () => {};
  core.quitSteps.synchronous.push(() => stop());
  const take = () => core.platform.theme.setSource(harnessThemePreference(core));
  return () => {
    stop();
    take();
    stop = watchHarnessPreferences(ravkHomePath(core), take);
  };
}
