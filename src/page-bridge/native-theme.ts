import { behindBackdrop } from '../common/backdrop.ts';
import type { PageChannel } from '../common/page-channel.ts';
import { titlebarRequests } from '../shell/page-api.ts';
import { isModalOpen, onModalToggled } from './modal.ts';

/** Attributes that can change the page's theme. */
const THEME_ATTRIBUTES = ['data-kv-dark-theme', 'data-theme', 'class', 'style'];

/** Reports the page's theme to the window, whenever it changes. */
export function syncNativeTheme({ documentElement: root, body }: Document, channel: PageChannel) {
  if (!body) return;
  const system = matchMedia('(prefers-color-scheme: dark)');
  let reported = '';
  /** Watches the page while a dialog is open, because its removal causes no event. */
  const removal = new MutationObserver(reportTheme);

  function reportTheme(): void {
    const { dark, background: color } = readTheme(body, system);
    const dialog = document.querySelector('dialog:modal');
    if (dialog) removal.observe(root, { childList: true, subtree: true });
    else removal.disconnect();
    // A dialog only dims the page, so the window's frame must get a darker color.
    const isBehindDialog = isModalOpen() || dialog !== null;
    const background = isBehindDialog ? behindBackdrop(color) : color;
    const theme = `${dark} ${background}`;
    if (theme === reported) return;
    reported = theme;
    channel.request(titlebarRequests.setTheme, dark, background).catch((error) => {
      console.warn('[desktop-titlebar] unable to synchronize native theme', error);
    });
  }

  const observer = new MutationObserver(reportTheme);
  for (const element of [root, body])
    observer.observe(element, { attributeFilter: THEME_ATTRIBUTES });
  system.addEventListener('change', reportTheme);
  onModalToggled(reportTheme);
  addEventListener('toggle', reportTheme, { capture: true });
  // Style sheets can load late, and colors can change gradually.
  addEventListener('load', reportTheme);
  body.addEventListener('transitionend', ({ target }) => target === body && reportTheme());
  reportTheme();
}

/**
 * Returns whether the page is dark, by its own attribute or its background color. The color is
 * empty for a transparent background.
 */
function readTheme(body: HTMLElement, system: MediaQueryList) {
  const color = /^rgba?\((.+)\)$/.exec(getComputedStyle(body).backgroundColor)?.[1] ?? '';
  const [red = 0, green = 0, blue = 0, alpha = 1] = color.split(',').map(Number);
  const known = color !== '' && alpha > 0;
  const looksDark = known ? 0.2126 * red + 0.7152 * green + 0.0722 * blue < 128 : system.matches;
  const hex = (part: number) => part.toString(16).padStart(2, '0');
  return {
    dark: body.hasAttribute('data-kv-dark-theme') || looksDark,
    background: known && alpha === 1 ? `#${[red, green, blue].map(hex).join('')}` : '',
  };
}
