/**
 * Plain data as text. JSON alone turns a missing entry of a list into null, and bytes into a record
 * of numbers; here both stay what they are. A missing value is written as a lone mark, bytes as the
 * mark, a letter and their base64 text, and a text that begins with the mark gets one more.
 */
const MARK = '\u0001';
const BYTES = `${MARK}b`;
const WRITTEN_MARK = '\\u0001';

export function encodePlainData(value: unknown): string {
  return JSON.stringify(value, function (this: Readonly<Record<string, unknown>>, key, part) {
    // What JSON has made of some kinds of bytes by now is no use.
    const original = this[key];
    if (original instanceof Uint8Array) return BYTES + toBase64(original);
    if (part === undefined) return MARK;
    return typeof part === 'string' && part.startsWith(MARK) ? MARK + part : part;
  });
}

export function decodePlainData(text: string): unknown {
  const value: unknown = JSON.parse(text);
  return text.includes(WRITTEN_MARK) ? restore(value) : value;
}

function restore(value: unknown): unknown {
  if (value === MARK) return undefined;
  if (typeof value === 'string') {
    if (value.startsWith(BYTES)) return fromBase64(value.slice(BYTES.length));
    return value.startsWith(MARK) ? value.slice(MARK.length) : value;
  }
  if (Array.isArray(value)) return value.map(restore);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, restore(part)]));
}

/** As many as a function takes as arguments. */
const PIECE = 0x2000;

function toBase64(bytes: Uint8Array): string {
  // Pages have the quick way, Node.js has not yet.
  if (typeof bytes.toBase64 === 'function') return bytes.toBase64();
  let text = '';
  for (let start = 0; start < bytes.length; start += PIECE) {
    text += String.fromCharCode(...bytes.subarray(start, start + PIECE));
  }
  return btoa(text);
}

function fromBase64(text: string): Uint8Array {
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let index = 0; index < bytes.length; index += 1) bytes[index] = characters.charCodeAt(index);
  return bytes;
}
