import type { Language } from '../common/language.ts';
import type { PageChannel } from '../common/page-channel.ts';
import { isRecord, isText } from '../common/records.ts';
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
    onChange: tell,
  });
}

/** The language of a tag such as "zh-Hant-TW", if the app speaks it. */
export function menuLocaleOf(value: unknown): Language | null {
  const language = isText(value) ? /^[^-_]*/.exec(value.trim().toLowerCase())?.[0] : undefined;
  return language === 'zh' || language === 'en' ? language : null;
}
