import { isDeepStrictEqual } from 'node:util';
import { type Document, isScalar, type Node, parseDocument, type YAMLMap } from 'yaml';
import { applyCuts, type Collection, cutsOf } from './yaml-cuts.ts';

/**
 * A YAML text from which entries can be removed. Everything else stays exactly as it was written.
 */
export interface YamlText {
  /** Read it here, but only change it through the operations. */
  readonly contents: Node | null;
  /**
   * Removes an entry of a map or a row of a list. After the last one, an empty map or list remains.
   */
  remove(collection: Collection, item: unknown): void;
  /** Removes the entry of this name, if there is one. */
  removeKey(map: YAMLMap<unknown, unknown>, name: string): void;
  /** Throws if the rest is not valid, for example because an alias has lost its anchor. */
  toString(): string;
}

/** Some editors write this at the start of a file. */
const BYTE_ORDER_MARK = '\ufeff';

/** Returns undefined if the text is not valid YAML. A map with two entries of one name is not. */
export function parseYamlText(file: string): YamlText | undefined {
  const mark = file.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const text = file.slice(mark.length);
  const document = parse(text);
  if (!document) return undefined;
  /** The original items of each changed collection. */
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
        throw new Error('the entries to remove cannot be separated from the rest');
      }
      return mark + rest;
    },
  });
}

/** Returns the key's text, or undefined if it is something else. */
export function keyName(key: unknown): string | undefined {
  return isScalar(key) && typeof key.value === 'string' ? key.value : undefined;
}

function parse(text: string): Document.Parsed | undefined {
  const document = parseDocument(text, { keepSourceTokens: true });
  return document.errors.length > 0 ? undefined : document;
}
