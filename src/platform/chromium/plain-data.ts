import { isRecord } from '../../common/records.ts';
import { createPlainDataReader, MARK, type PlainPart } from './plain-data-reader.ts';

/*
 * Plain data as JSON, which alone would turn a missing entry of a list into null. Here that is written as
 * a lone mark, and a text that begins with the mark gets one more. Bytes and long lists go before the rest,
 * as parts of their own, and in their place stands the mark with the name of the part.
 */

/** About as many characters and bytes as can be told at once without keeping others waiting. */
const LARGE = 256 * 1024;
/** In characters. Many megabytes of text cost several times as much as the same in pieces. */
const PIECE = 32 * 1024;

export interface SerializedData {
  readonly large: boolean;
  /** Written one by one, as they are asked for: until then the data must not change. */
  readonly parts: Iterable<PlainPart>;
}

export function serializePlainData(data: unknown): SerializedData {
  const bytes: Uint8Array[] = [];
  const lists: unknown[][] = [];
  let size = 0;

  function mark(value: unknown): unknown {
    size += 5;
    if (value === undefined || typeof value === 'function') return MARK;
    if (typeof value === 'string') {
      size += value.length;
      return value.startsWith(MARK) ? MARK + value : value;
    }
    // Of some kinds of bytes JSON itself would make a list of numbers, before anybody is asked.
    if (value instanceof Uint8Array) {
      size += value.length;
      return `${MARK}b${bytes.push(value) - 1}`;
    }
    if (Array.isArray(value)) {
      const before = size;
      const list = Array.from(value, mark);
      return size - before > PIECE ? `${MARK}l${lists.push(list) - 1}` : list;
    }
    if (!isRecord(value)) return value;
    if (typeof value.toJSON === 'function') return mark(value.toJSON());
    let marked = value;
    for (const key of Object.keys(value)) {
      const part = mark(value[key]);
      if (part === value[key]) continue;
      if (marked === value) marked = { ...value };
      marked[key] = part;
    }
    return marked;
  }

  function* write(value: unknown): Generator<PlainPart> {
    for (const [index, content] of bytes.entries()) yield { name: `b${index}`, content };
    for (const [index, list] of lists.entries()) {
      for (const content of inPieces(list)) yield { name: `l${index}`, content };
    }
    yield { name: '', content: JSON.stringify(value) };
  }
  const value = mark(data);
  return { large: size > LARGE, parts: write(value) };
}

function* inPieces(list: readonly unknown[]): Generator<string> {
  let entries = '';
  for (const entry of list) {
    entries += `${entries && ','}${JSON.stringify(entry)}`;
    if (entries.length < PIECE) continue;
    yield `[${entries}]`;
    entries = '';
  }
  yield `[${entries}]`;
}

export function encodePlainData(data: unknown): string {
  return joinParts(serializePlainData(data).parts);
}

export function decodePlainData(text: string): unknown {
  const read = createPlainDataReader();
  let data: unknown;
  for (const part of splitText(text)) data = read(part)?.data;
  return data;
}

/** A line for each, its name first. */
export function joinParts(parts: Iterable<PlainPart>): string {
  const lines = Array.from(
    parts,
    ({ name, content }) => `${name} ${typeof content === 'string' ? content : toBase64(content)}`,
  );
  return lines.join('\n');
}

export function splitText(text: string): readonly PlainPart[] {
  return text.split('\n').map((line) => {
    const end = line.indexOf(' ');
    const name = line.slice(0, end);
    const content = line.slice(end + 1);
    return { name, content: name.startsWith('b') ? fromBase64(content) : content };
  });
}

const HEAD_LENGTH = 32;

/** Each behind a head that says its name and how many bytes it has. */
export function* packParts(parts: Iterable<PlainPart>): Generator<Uint8Array> {
  const utf8 = new TextEncoder();
  for (const { name, content } of parts) {
    const bytes = typeof content === 'string' ? utf8.encode(content) : content;
    yield utf8.encode(`${name} ${bytes.length}`.padEnd(HEAD_LENGTH));
    yield bytes;
  }
}

/** `read` answers the next bytes, as many as it is asked for. */
export async function* unpackParts(
  read: (length: number) => Promise<Uint8Array>,
): AsyncGenerator<PlainPart> {
  const utf8 = new TextDecoder();
  for (;;) {
    const [name = '', length] = utf8.decode(await read(HEAD_LENGTH)).split(' ');
    yield { name, content: await read(Number(length)) };
    if (name === '') return;
  }
}

/** What Node.js has in place of the web's own way. */
interface NodeBuffer {
  from(text: string, encoding: 'base64'): Uint8Array;
  from(
    bytes: ArrayBufferLike,
    start: number,
    length: number,
  ): { toString(encoding: 'base64'): string };
}
const { Buffer: nodeBuffer } = globalThis as { readonly Buffer?: NodeBuffer };

function toBase64(bytes: Uint8Array): string {
  if (!nodeBuffer) return bytes.toBase64();
  return nodeBuffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64');
}

function fromBase64(text: string): Uint8Array {
  return nodeBuffer ? new Uint8Array(nodeBuffer.from(text, 'base64')) : Uint8Array.fromBase64(text);
}
