import { type Language, menuLocaleOf } from '../common/language.ts';
import type { PageChannel } from '../common/page-channel.ts';
import { isRecord } from '../common/records.ts';
import { desktopRequests } from '../shell/page-api.ts';

/**
 * Creates the page global `__RAVK_LOCALE__`. The app's elements above the page use its language,
 * too.
 */
export function createLocaleBridge(channel: PageChannel, observe: (locale: Language) => void) {
  function observeLocale(value: unknown): void {
    const locale = menuLocaleOf(value);
    if (locale) observe(locale);
  }
  return Object.freeze({
    async read() {
      const bootstrap = await channel.request(desktopRequests.readLocale);
      if (isRecord(bootstrap) && Array.isArray(bootstrap.languages))
        observeLocale(bootstrap.languages[0]);
      return bootstrap;
    },
    /** Call when the user has chosen another language. The app's menu changes with it. */
    onChange(locale: unknown) {
      observeLocale(locale);
      channel.request(desktopRequests.changeLocale, locale).catch(() => {});
    },
  });
}
