export const MARK = '\u0001';
const WRITTEN_MARK = '\\u0001';

/** What stands in the data under that name: bytes, or entries of a list. The last has none, and is the data. */
export interface PlainPart {
  readonly name: string;
  /** JSON may come in UTF-8. */
  readonly content: string | Uint8Array;
}

type Parts = Record<string, unknown>;
/** A list in the pieces that it came in. */
type Pieces = Record<number, unknown> & { length: number };

/*
 * This runs in a page's own world too, whose scripts can replace whatever a name or a prototype leads to.
 * So all that is used is taken now, and nothing is put into an object that has a prototype, except in the
 * place of what is there.
 */
const { parse } = JSON;
const { create, keys } = Object;
const { apply } = Reflect;
const { flat } = Array.prototype;
const { includes, slice } = String.prototype;
const { decode } = TextDecoder.prototype;
const utf8 = new TextDecoder();

/** Reads one piece of data, part by part; answers it with the last. */
export function createPlainDataReader(): (
  part: PlainPart,
) => { readonly data: unknown } | undefined {
  const parts: Parts = create(null);

  function readJson(text: string): unknown {
    const value: unknown = parse(text);
    return apply(includes, text, [WRITTEN_MARK]) ? restore(value) : value;
  }

  function restore(value: unknown): unknown {
    if (typeof value === 'string') return restoreText(value);
    if (typeof value !== 'object' || value === null) return value;
    const inner = value as Parts;
    const names = keys(inner);
    for (let index = 0; index < names.length; index += 1) {
      const name = names[index] as string;
      inner[name] = restore(inner[name]);
    }
    return inner;
  }

  function restoreText(text: string): unknown {
    if (text === MARK) return undefined;
    if (text === '' || text[0] !== MARK) return text;
    const rest = apply(slice, text, [1]);
    if (text[1] === MARK) return rest;
    return text[1] === 'l' ? apply(flat, parts[rest], []) : parts[rest];
  }

  function addToList(name: string, entries: unknown): void {
    let pieces = parts[name] as Pieces | undefined;
    if (!pieces) {
      pieces = create(null) as Pieces;
      pieces.length = 0;
      parts[name] = pieces;
    }
    pieces[pieces.length] = entries;
    pieces.length += 1;
  }

  return ({ name, content }) => {
    if (name !== '' && name[0] === 'b') {
      parts[name] = content;
      return undefined;
    }
    const json = typeof content === 'string' ? content : apply(decode, utf8, [content]);
    const data = readJson(json);
    if (name === '') return { data };
    addToList(name, data);
    return undefined;
  };
}
