import { isText } from './records.ts';

/** Languages of the user interface. Chinese is the default. */
export type Language = 'zh' | 'en';

/** Returns the language of a tag such as "zh-Hant-TW", or null if the app does not support it. */
export function menuLocaleOf(value: unknown): Language | null {
  const language = isText(value) ? /^[^-_]*/.exec(value.trim().toLowerCase())?.[0] : undefined;
  return language === 'zh' || language === 'en' ? language : null;
}

/** A text for the user in both languages. */
export type Bilingual = Readonly<Record<Language, string>>;

/** Returns the texts of a table in one language. */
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

/** Replaces placeholders such as "{name}", in one pass because a value may contain one. */
export function fillIn(text: string, values: Readonly<Record<string, string | number>>): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name) => String(values[name] ?? placeholder));
}
