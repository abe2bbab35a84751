import type { PageChannel } from '../common/page-channel.ts';
import { titlebarRequests } from '../shell/channels.ts';

/** Attributes that can change the page's theme. */
const LOOK_MARKS = ['data-kv-dark-theme', 'data-theme', 'class', 'style'];

/** Reports the page's theme to the window, whenever it changes. */
export function syncNativeTheme({ documentElement: root, body }: Document, channel: PageChannel) {
  if (!body) return;
  const system = matchMedia('(prefers-color-scheme: dark)');
  let told = '';

  function tell(): void {
    const { dark, ground } = lookOf(body, system);
    const look = `${dark} ${ground}`;
    if (look === told) return;
    told = look;
    channel.request(titlebarRequests.setTheme, dark, ground).catch((error) => {
      console.warn('[desktop-titlebar] unable to synchronize native theme', error);
    });
  }

  const observer = new MutationObserver(tell);
  for (const element of [root, body]) observer.observe(element, { attributeFilter: LOOK_MARKS });
  system.addEventListener('change', tell);
  // Style sheets can load late, and colors can change gradually.
  addEventListener('load', tell);
  body.addEventListener('transitionend', ({ target }) => target === body && tell());
  tell();
}

/**
 * Returns whether the page is dark, by its own attribute or its background color. The color is
 * empty for a transparent background.
 */
function lookOf(body: HTMLElement, system: MediaQueryList) {
  const color = /^rgba?\((.+)\)$/.exec(getComputedStyle(body).backgroundColor)?.[1] ?? '';
  const [red = 0, green = 0, blue = 0, alpha = 1] = color.split(',').map(Number);
  const known = color !== '' && alpha > 0;
  const looksDark = known ? 0.2126 * red + 0.7152 * green + 0.0722 * blue < 128 : system.matches;
  const hex = (part: number) => part.toString(16).padStart(2, '0');
  return {
    dark: body.hasAttribute('data-kv-dark-theme') || looksDark,
    ground: known && alpha === 1 ? `#${[red, green, blue].map(hex).join('')}` : '',
  };
}
