/**
 * Plain data as text. JSON alone turns a missing entry of a list into null; here it stays missing.
 * A missing value is written as a lone mark, and a text that begins with the mark gets one more.
 */
const MARK = '\u0001';
const WRITTEN_MARK = '\\u0001';

export function encodePlainData(value: unknown): string {
  return JSON.stringify(value, (_key, part: unknown) => {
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
  if (typeof value === 'string') return value.startsWith(MARK) ? value.slice(MARK.length) : value;
  if (Array.isArray(value)) return value.map(restore);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, restore(part)]));
}
