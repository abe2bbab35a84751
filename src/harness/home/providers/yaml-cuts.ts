import { type CST, isMap, isNode, isPair, type YAMLMap, type YAMLSeq } from 'yaml';

export type Collection = YAMLMap<unknown, unknown> | YAMLSeq<unknown>;

export interface TextCut {
  readonly from: number;
  readonly to: number;
  /** Text to insert instead. */
  readonly replacement?: string;
}

/**
 * Returns the parts of the text that belong to removed items. `originals` are the collection's
 * items before any was removed.
 */
export function cutsOf(
  text: string,
  collection: Collection,
  originals: readonly unknown[],
): readonly TextCut[] {
  const remaining = new Set<unknown>(collection.items);
  if (remaining.size === 0) return [cutToBrackets(text, collection)];
  return originals.flatMap((item, index) => {
    if (remaining.has(item)) return [];
    if (!collection.flow) return [cutLines(text, collection, item)];
    // Includes the comma after the item or, at the end of the list, the one before it.
    const next = originals[index + 1];
    if (next) return [{ from: startOf(collection, item), to: startOf(collection, next) }];
    const lastRemaining = originals.findLast((other) => remaining.has(other));
    return [{ from: endOf(collection, lastRemaining), to: endOf(collection, item) }];
  });
}

export function applyCuts(text: string, cuts: readonly TextCut[]): string {
  let rest = '';
  let position = 0;
  // A larger cut comes before the cuts inside it, which are then skipped.
  for (const { from, to, replacement = '' } of cuts.toSorted(
    (a, b) => a.from - b.from || b.to - a.to,
  )) {
    if (to <= position) continue;
    rest += text.slice(position, Math.max(from, position)) + replacement;
    position = to;
  }
  return rest + text.slice(position);
}

function cutToBrackets(text: string, collection: Collection): TextCut {
  const brackets = isMap(collection) ? '{}' : '[]';
  const from = collection.srcToken?.offset ?? 0;
  const end = endOfToken(collection.srcToken);
  if (collection.flow) return { from, to: end, replacement: brackets };
  return { from, to: lineAfter(text, end), replacement: `${brackets}\n` };
}

/** Keeps comments above the item, because they may refer to more than this item. */
function cutLines(text: string, collection: Collection, item: unknown): TextCut {
  const from = startOf(collection, item);
  const line = text.lastIndexOf('\n', from - 1) + 1;
  const to = lineAfter(text, endOf(collection, item));
  if (text.slice(line, from).trim() === '') return { from: line, to };
  // The first entry of a row follows its hyphen. The next entry moves there.
  return { from, to: to + text.slice(to).search(/\S/) };
}

function lineAfter(text: string, end: number): number {
  if (text[end - 1] === '\n') return end;
  const lineBreak = text.indexOf('\n', end);
  return lineBreak < 0 ? text.length : lineBreak + 1;
}

function startOf(collection: Collection, item: unknown): number {
  return tokensOf(sourceOf(collection, item))[0]?.offset ?? 0;
}

function endOf(collection: Collection, item: unknown): number {
  return endOfToken(tokensOf(sourceOf(collection, item)).at(-1));
}

function sourceOf({ srcToken }: Collection, item: unknown): CST.CollectionItem | undefined {
  if (isPair(item)) return item.srcToken;
  if (!isNode(item) || !srcToken || !('items' in srcToken)) return undefined;
  return srcToken.items.find(({ value }) => value === item.srcToken);
}

const BETWEEN_ITEMS: readonly string[] = ['space', 'newline', 'comment', 'comma'];

/** Returns all tokens of an item, such as a row's hyphen, an anchor, or a key without a value. */
function tokensOf(source: CST.CollectionItem | undefined): readonly CST.Token[] {
  const { start = [], key, sep = [], value } = source ?? {};
  return [...start, key, ...sep, value]
    .filter((token) => token !== undefined && token !== null)
    .filter(({ type }) => !BETWEEN_ITEMS.includes(type));
}

function endOfToken(token: CST.Token | undefined): number {
  if (!token) return 0;
  switch (token.type) {
    case 'block-map':
    case 'block-seq':
      return endOfToken(token.items.flatMap(tokensOf).at(-1));
    case 'flow-collection':
      return endOfToken(token.end[0]);
    case 'block-scalar':
      return endOfToken(token.props.at(-1)) + token.source.length;
    default:
      return token.offset + ('source' in token ? token.source.length : 0);
  }
}
