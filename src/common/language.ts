import { isText } from './records.ts';

/** The languages of the interface. Chinese is the default. */
export type Language = 'zh' | 'en';

/** The language of a tag such as "zh-Hant-TW", if the app speaks it. */
export function menuLocaleOf(value: unknown): Language | null {
  const language = isText(value) ? /^[^-_]*/.exec(value.trim().toLowerCase())?.[0] : undefined;
  return language === 'zh' || language === 'en' ? language : null;
}

/** One text that a person reads, in both languages side by side. */
export type Bilingual = Readonly<Record<Language, string>>;

/** A subsystem's texts in one language, from its table of both. */
export function textsIn<Key extends string>(
  table: Readonly<Record<Key, Bilingual>>,
  language: Language,
): Readonly<Record<Key, string>>;
export function textsIn(
  table: Readonly<Record<string, Bilingual>>,
  language: Language,
): Readonly<Record<string, string>> {
  return Object.fromEntries(Object.entries(table).map(([key, text]) => [key, text[language]]));
}

/** Puts the values in the place of "{name}", all in one go: a value may look like a placeholder. */
export function fillIn(text: string, values: Readonly<Record<string, string | number>>): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name) => String(values[name] ?? placeholder));
}
