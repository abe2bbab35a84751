/** Marker character for everything that JSON cannot express. */
export const MARK = '\u0001';
const WRITTEN_MARK = '\\u0001';

/**
 * Part of encoded data: bytes, or some entries of an array. The last part has no name and is the
 * data itself.
 */
export interface PlainPart {
  readonly name: string;
  /** JSON text, also as UTF-8, or bytes. */
  readonly content: string | Uint8Array;
}

type Parts = Record<string, unknown>;
/** Pieces of an array, in an object without a prototype. */
type Pieces = Record<number, unknown> & { length: number };

/*
 * This code also runs in a page's own world, where the page's scripts can replace globals and
 * prototypes. So everything that it needs is read before they run. Later it only adds properties to
 * objects without a prototype.
 */
const { parse } = JSON;
const { create, keys } = Object;
const { apply } = Reflect;
const { flat } = Array.prototype;
const { includes, slice } = String.prototype;
const { decode } = TextDecoder.prototype;
const utf8 = new TextDecoder();

/**
 * Returns a function that reads the parts of one message. It returns the data with the last part.
 */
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
