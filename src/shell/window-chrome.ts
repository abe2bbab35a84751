import { windowGround } from '../common/brand.ts';
import { describeError } from '../common/errors.ts';
import { isHarnessUrl } from '../common/page-address.ts';
import { isRecord, isText } from '../common/records.ts';
import { watchHarnessPreferences } from '../harness/index.ts';
import type { DesktopWindow } from '../platform/index.ts';
import type { AppContext } from './context.ts';
import { harnessThemePreference, ravkHomePath } from './preferences.ts';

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
export async function syncNativeTheme(app: AppContext, window: DesktopWindow): Promise<void> {
  const look = await window.page.evaluate(PAGE_LOOK).catch((error) => {
    // It can have been left meanwhile.
    app.log(`[desktop] the look of the agent's page is not known: ${describeError(error)}`);
  });
  if (!isRecord(look)) return;
  const ground = isText(look.ground) && /^#[\da-f]{6}$/.test(look.ground) ? look.ground : undefined;
  applyWindowChromeTheme(app, window, look.dark === true, ground);
}

export function applyWindowChromeTheme(
  app: AppContext,
  window: DesktopWindow,
  isDark: boolean,
  ground = isDark ? '#141416' : '#ffffff',
): void {
  window.setLook({ dark: isDark, background: ground });
  if (window === app.window.current) app.window.windowsMenu?.setDark(isDark);
}

/** The same for the app's own pages, which all have one ground. */
export function applyOwnLook({ platform }: AppContext, window: DesktopWindow): void {
  const { dark } = platform.theme;
  window.setLook({ dark, background: windowGround(dark) });
}

/**
 * The person chooses the theme on the agent's page, which keeps it in the harness's home. Whoever calls
 * the answer has just found that home in order.
 */
export function createThemeKeeper(app: AppContext): () => void {
  let stop = () => {};
  app.quitSteps.atOnce.push(() => stop());
  const take = () => app.platform.theme.setSource(harnessThemePreference(app));
  return () => {
    stop();
    take();
    stop = watchHarnessPreferences(ravkHomePath(app), take);
  };
}

export function followTheme(app: AppContext, window: DesktopWindow): void {
  const follow = () => {
    if (isHarnessUrl(window.page.address)) void syncNativeTheme(app, window);
    else applyOwnLook(app, window);
  };
  window.onClosed(app.platform.theme.onChanged(follow));
}
