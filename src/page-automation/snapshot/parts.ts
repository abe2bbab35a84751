import { hash } from 'node:crypto';

/**
 * A long outline is read in parts, and nothing is kept between them: each part is cut from a new
 * outline, and the cursor tells whether that one is still the same.
 */
export interface SnapshotCursor {
  /** Of the outline that the first part came from. */
  readonly fingerprint: string;
  /** From 1. */
  readonly part: number;
  /** The element that the outline is limited to, by the browser's id. */
  readonly scope?: number | undefined;
}

const CURSOR_PATTERN = /^snap1\.([\da-f]{16})\.([1-9]\d{0,6})(?:\.n(\d{1,15}))?$/;
/** What models send for "no cursor". */
const CURSOR_PLACEHOLDERS = ['', 'none', 'null', 'undefined', 'nil', 'n/a'];

export function formatSnapshotCursor({ fingerprint, part, scope }: SnapshotCursor): string {
  return `snap1.${fingerprint}.${part}${scope === undefined ? '' : `.n${scope}`}`;
}

export function parseSnapshotCursor(text: string): SnapshotCursor | undefined {
  const [, fingerprint, part, scope] = CURSOR_PATTERN.exec(text) ?? [];
  if (fingerprint === undefined) return undefined;
  return {
    fingerprint,
    part: Number(part),
    scope: scope === undefined ? undefined : Number(scope),
  };
}

export function isCursorPlaceholder(value: unknown): boolean {
  if (value === null) return true;
  return typeof value === 'string' && CURSOR_PLACEHOLDERS.includes(value.trim().toLowerCase());
}

/** The same only for the same outline, cut in the same way. */
export function snapshotFingerprint(text: string, partLength: number, scope?: number): string {
  return hash('sha256', `${partLength}\n${scope ?? ''}\n${text}`).slice(0, 16);
}

/** Cuts between two lines where it can, and never through a character. */
export function paginateSnapshot(text: string, partLength: number): readonly string[] {
  const length = Math.max(1, Math.floor(partLength));
  const parts: string[] = [];
  let start = 0;
  while (text.length - start > length) {
    const lineEnd = text.slice(start, start + length + 1).lastIndexOf('\n');
    const isCharacterCut = length > 1 && /[\ud800-\udbff]/.test(text.charAt(start + length - 1));
    const end = lineEnd > 0 ? start + lineEnd : start + length - (isCharacterCut ? 1 : 0);
    parts.push(text.slice(start, end));
    start = lineEnd > 0 ? end + 1 : end;
  }
  return [...parts, text.slice(start)];
}
