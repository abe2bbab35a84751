import { isRecord } from '../../common/records.ts';
import { createPlainDataReader, MARK, type PlainPart } from './plain-data-reader.ts';

/*
 * Encodes plain data as JSON with three additions. JSON alone would turn undefined in an array into
 * null, so undefined becomes a marker character. A text that starts with the marker gets a second
 * one. Bytes and long arrays are sent first, as separate parts, and the data contains the marker
 * with the name of the part.
 */

/**
 * Size in characters and bytes from which a message would delay others, so that it is sent in
 * another way.
 */
const LARGE_MESSAGE = 256 * 1024;
/**
 * Size in characters. Many megabytes of JSON cost several times as much in one text as in pieces.
 */
const PIECE_SIZE = 32 * 1024;

export interface SerializedData {
  readonly large: boolean;
  /** Each part is only encoded when it is read. Until then, the data must not change. */
  readonly parts: Iterable<PlainPart>;
}

export function serializePlainData(data: unknown): SerializedData {
  const bytes: Uint8Array[] = [];
  const lists: unknown[][] = [];
  let size = 0;

  function encode(value: unknown): unknown {
    size += 5;
    if (value === undefined || typeof value === 'function') return MARK;
    if (typeof value === 'string') {
      size += value.length;
      return value.startsWith(MARK) ? MARK + value : value;
    }
    // Checked before `toJSON`, which some types of bytes have, and which returns an array of
    // numbers.
    if (value instanceof Uint8Array) {
      size += value.length;
      return `${MARK}b${bytes.push(value) - 1}`;
    }
    if (Array.isArray(value)) {
      const before = size;
      const list = Array.from(value, encode);
      return size - before > PIECE_SIZE ? `${MARK}l${lists.push(list) - 1}` : list;
    }
    if (!isRecord(value)) return value;
    if (typeof value.toJSON === 'function') return encode(value.toJSON());
    let encoded = value;
    for (const key of Object.keys(value)) {
      const part = encode(value[key]);
      if (part === value[key]) continue;
      if (encoded === value) encoded = { ...value };
      encoded[key] = part;
    }
    return encoded;
  }

  function* write(value: unknown): Generator<PlainPart> {
    for (const [index, content] of bytes.entries()) yield { name: `b${index}`, content };
    for (const [index, list] of lists.entries()) {
      for (const content of inPieces(list)) yield { name: `l${index}`, content };
    }
    yield { name: '', content: JSON.stringify(value) };
  }
  const value = encode(data);
  return { large: size > LARGE_MESSAGE, parts: write(value) };
}

function* inPieces(list: readonly unknown[]): Generator<string> {
  let entries = '';
  for (const entry of list) {
    entries += `${entries && ','}${JSON.stringify(entry)}`;
    if (entries.length < PIECE_SIZE) continue;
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

/** Writes each part as one line that starts with its name. */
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

const HEADER_LENGTH = 32;

/** Writes each part after a header of fixed length with its name and size. */
export function* packParts(parts: Iterable<PlainPart>): Generator<Uint8Array> {
  const utf8 = new TextEncoder();
  for (const { name, content } of parts) {
    const bytes = typeof content === 'string' ? utf8.encode(content) : content;
    yield utf8.encode(`${name} ${bytes.length}`.padEnd(HEADER_LENGTH));
    yield bytes;
  }
}

/** Reads the parts that `packParts` has written. `read` returns the requested number of bytes. */
export async function* unpackParts(
  read: (length: number) => Promise<Uint8Array>,
): AsyncGenerator<PlainPart> {
  const utf8 = new TextDecoder();
  for (;;) {
    const [name = '', length] = utf8.decode(await read(HEADER_LENGTH)).split(' ');
    yield { name, content: await read(Number(length)) };
    if (name === '') return;
  }
}

/** Type of `Buffer`, which is faster than the web's functions in Node.js. */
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
