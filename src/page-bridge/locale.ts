import { type Language, menuLocaleOf } from '../common/language.ts';
import type { PageChannel } from '../common/page-channel.ts';
import { isRecord } from '../common/records.ts';
import { desktopRequests } from '../shell/channels.ts';

/** The page global `__RAVK_LOCALE__`. What the app draws over the page speaks its language too. */
export function createLocaleBridge(channel: PageChannel, observe: (locale: Language) => void) {
  function tell(value: unknown): void {
    const locale = menuLocaleOf(value);
    if (locale) observe(locale);
  }
  return Object.freeze({
    async read() {
      const bootstrap = await channel.request(desktopRequests.readLocale);
      if (isRecord(bootstrap) && Array.isArray(bootstrap.languages)) tell(bootstrap.languages[0]);
      return bootstrap;
    },
    /** The person has chosen another language: the app's menu speaks it too. */
    onChange(locale: unknown) {
      tell(locale);
      channel.request(desktopRequests.changeLocale, locale).catch(() => {});
    },
  });
}
