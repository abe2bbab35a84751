import { windowGround } from '../../common/brand.ts';
import { describeError } from '../../common/errors.ts';
import { isHarnessUrl } from '../../common/page-address.ts';
import { isRecord, isText } from '../../common/records.ts';
import { watchHarnessPreferences } from '../../harness/index.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { Ground } from '../ground.ts';
import type { WindowsMenu } from '../menus/windows-menu.ts';
import { harnessThemePreference, ravkHomePath } from '../preferences.ts';

/**
 * Whether the agent's page looks dark, as it says or as its ground does; and that ground. It may have
 * heard of another theme just now.
 */
const PAGE_LOOK = `new Promise((resolve) => setTimeout(resolve, 100)).then(() => {
  const { backgroundColor } = getComputedStyle(document.body);
  const [red, green, blue, alpha = 1] = (backgroundColor.match(/[\\d.]+/g) ?? []).map(Number);
  const dark = document.body.hasAttribute('data-kv-dark-theme') || (blue === undefined || alpha === 0
    ? matchMedia('(prefers-color-scheme: dark)').matches
    : 0.2126 * red + 0.7152 * green + 0.0722 * blue < 128);
  const hex = (part) => part.toString(16).padStart(2, '0');
  const ground = backgroundColor.startsWith('rgb(') && '#' + [red, green, blue].map(hex).join('');
  return { dark, ground };
})`;

/** Lets what is around the agent's page look as the page does, as soon as the page says how. */
export async function syncNativeTheme(
  ground: Ground,
  window: DesktopWindow,
  menu: () => WindowsMenu | undefined,
): Promise<void> {
  const look = await window.page.evaluate(PAGE_LOOK).catch((error) => {
    // It can have been left meanwhile.
    ground.log(`[desktop] the look of the agent's page is not known: ${describeError(error)}`);
  });
  if (!isRecord(look)) return;
  const color = isText(look.ground) && /^#[\da-f]{6}$/.test(look.ground) ? look.ground : undefined;
  applyWindowChromeTheme(window, menu(), look.dark === true, color);
}

export function applyWindowChromeTheme(
  window: DesktopWindow,
  menu: WindowsMenu | undefined,
  isDark: boolean,
  background = isDark ? '#141416' : '#ffffff',
): void {
  window.setLook({ dark: isDark, background });
  menu?.setDark(isDark);
}

/** The same for the app's own pages, which all have one ground. */
export function applyOwnLook({ platform }: Ground, window: DesktopWindow): void {
  const { dark } = platform.theme;
  window.setLook({ dark, background: windowGround(dark) });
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

export function followTheme(
  ground: Ground,
  window: DesktopWindow,
  menu: () => WindowsMenu | undefined = () => undefined,
): void {
  const follow = () => {
    if (isHarnessUrl(window.page.address)) void syncNativeTheme(ground, window, menu);
    else applyOwnLook(ground, window);
  };
  window.onClosed(ground.platform.theme.onChanged(follow));
}
