import { isDeepStrictEqual } from 'node:util';
import { type Document, isScalar, type Node, parseDocument, type YAMLMap } from 'yaml';
import { applyCuts, type Collection, cutsOf } from './yaml-cuts.ts';

/** A YAML text from which entries can be taken. Whatever stays in it stays as it was written. */
export interface YamlText {
  /** To be read here, and changed by the operations alone. */
  readonly contents: Node | null;
  /** Takes an entry of a map or a row of a list. The last one leaves an empty map or list. */
  remove(collection: Collection, item: unknown): void;
  /** The same for the entry of that name, when there is one. */
  removeKey(map: YAMLMap<unknown, unknown>, name: string): void;
  /** Throws when the rest cannot stand alone, such as an alias whose anchor was taken. */
  toString(): string;
}

/** What some editors put in front of a text. */
const BYTE_ORDER_MARK = '\ufeff';

/** Nothing for a text that is not valid YAML; a map with two entries of one name is not. */
export function parseYamlText(file: string): YamlText | undefined {
  const mark = file.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const text = file.slice(mark.length);
  const document = parse(text);
  if (!document) return undefined;
  /** What each changed collection held at first. */
  const originals = new Map<Collection, readonly unknown[]>();

  function remove(collection: Collection, item: unknown): void {
    const items: readonly unknown[] = collection.items;
    const index = items.indexOf(item);
    if (index < 0) return;
    if (!originals.has(collection)) originals.set(collection, [...items]);
    collection.items.splice(index, 1);
  }

  return Object.freeze<YamlText>({
    contents: document.contents,
    remove,
    removeKey(map, name) {
      const pair = map.items.find(({ key }) => keyName(key) === name);
      remove(map, pair);
    },
    toString() {
      const cuts = [...originals].flatMap((change) => cutsOf(text, ...change));
      const rest = applyCuts(text, cuts);
      const expected = document.toJS({ mapAsMap: true });
      if (!isDeepStrictEqual(parse(rest)?.toJS({ mapAsMap: true }), expected)) {
        throw new Error('what has to go cannot be told from what has to stay');
      }
      return mark + rest;
    },
  });
}

/** The text of a key, when it is one. */
export function keyName(key: unknown): string | undefined {
  return isScalar(key) && typeof key.value === 'string' ? key.value : undefined;
}

function parse(text: string): Document.Parsed | undefined {
  const document = parseDocument(text, { keepSourceTokens: true });
  return document.errors.length > 0 ? undefined : document;
}
