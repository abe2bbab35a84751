import { hash } from 'node:crypto';

/**
 * Identifies the next part of a long outline. Nothing is stored between two reads: each part comes
 * from a new outline, and the fingerprint shows whether that is still the same.
 */
export interface SnapshotCursor {
  /** Fingerprint of the outline from which the first part came. */
  readonly fingerprint: string;
  /** Number of the part, starting at 1. */
  readonly part: number;
  /** Node ID of the element to which the outline is limited. */
  readonly scope?: number | undefined;
}

const CURSOR_PATTERN = /^snap1\.([\da-f]{16})\.([1-9]\d{0,6})(?:\.n(\d{1,15}))?$/;
/** Values that models send instead of leaving out the cursor. */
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

/** Returns a hash of the outline and of the way in which it is split into parts. */
export function snapshotFingerprint(text: string, partLength: number, scope?: number): string {
  return hash('sha256', `${partLength}\n${scope ?? ''}\n${text}`).slice(0, 16);
}

/** Splits the text between lines if possible, and never inside a character. */
export function paginateSnapshot(text: string, partLength: number): readonly string[] {
  const length = Math.max(1, Math.floor(partLength));
  const parts: string[] = [];
  let start = 0;
  while (text.length - start > length) {
    const lineEnd = text.slice(start, start + length + 1).lastIndexOf('\n');
    const splitsCharacter = length > 1 && /[\ud800-\udbff]/.test(text.charAt(start + length - 1));
    const end = lineEnd > 0 ? start + lineEnd : start + length - (splitsCharacter ? 1 : 0);
    parts.push(text.slice(start, end));
    start = lineEnd > 0 ? end + 1 : end;
  }
  return [...parts, text.slice(start)];
}
