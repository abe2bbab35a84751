import { type Bilingual, fillIn, type Language, textsIn } from '../../common/language.ts';

/** Key of a text, with the values for its placeholders. */
export interface TextWithValues<Key extends string> {
  readonly key: Key;
  readonly params: Readonly<Record<string, string>>;
}

/** Texts in the form that pages get: by language, then by key. */
export type TextTable<Key extends string> = Readonly<
  Record<Language, Readonly<Record<Key, string>>>
>;

export function toTextTable<Key extends string>(
  table: Readonly<Record<Key, Bilingual>>,
): TextTable<Key> {
  return Object.freeze({
    zh: Object.freeze(textsIn(table, 'zh')),
    en: Object.freeze(textsIn(table, 'en')),
  });
}

export function formatText<Key extends string>(
  copy: TextTable<Key>,
  { key, params }: TextWithValues<Key>,
  language: Language,
): string {
  return fillIn(copy[language][key], params);
}
