import { windowBackground } from '../../common/brand.ts';
import { watchHarnessPreferences } from '../../harness/index.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import type { WindowsMenu } from '../menus/windows-menu.ts';
import { ravkHomePath } from '../paths.ts';
import { harnessThemePreference } from '../preferences.ts';

/** Applies a page's theme to the window's frame and to the menu. */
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
 * Follows the theme that the user chooses in the agent's page. The returned function starts
 * watching the harness's home. Call it when the home is ready.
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
