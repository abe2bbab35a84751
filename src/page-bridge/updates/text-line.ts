import { type Bilingual, type Language, textsIn } from '../../common/language.ts';

/** One text of a table, and what stands in its places. */
export interface TextLine<Key extends string> {
  readonly key: Key;
  readonly params: Readonly<Record<string, string>>;
}

/** A table as pages get it: by language, then by key. */
export type Copy<Key extends string> = Readonly<Record<Language, Readonly<Record<Key, string>>>>;

export function copyOf<Key extends string>(table: Readonly<Record<Key, Bilingual>>): Copy<Key> {
  return Object.freeze({
    zh: Object.freeze(textsIn(table, 'zh')),
    en: Object.freeze(textsIn(table, 'en')),
  });
}

export function fillIn<Key extends string>(
  copy: Copy<Key>,
  { key, params }: TextLine<Key>,
  language: Language,
): string {
  let text = copy[language][key];
  for (const [name, value] of Object.entries(params)) {
    text = text.replaceAll(`{${name}}`, () => value);
  }
  return text;
}
