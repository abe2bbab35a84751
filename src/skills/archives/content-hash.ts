import { sha256Of } from '../../common/sha256.ts';
import { decodeUtf8 } from './decode-utf8.ts';

/** A file of a skill. Its path uses "/" between folders. */
export interface SkillFile {
  readonly path: string;
  readonly content: Uint8Array;
}

/** Compares texts in the same way on every computer, independent of the language. */
export function compareCodeUnits(left: string, right: string): -1 | 0 | 1 {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

/**
 * Returns one hash for all files of a skill, independent of their order and of byte-order marks.
 * Throws if a file is not UTF-8.
 */
export function skillContentHash(files: readonly SkillFile[]): string {
  const sorted = files.toSorted((left, right) => compareCodeUnits(left.path, right.path));
  const parts = sorted.flatMap(({ path, content }) => [path, decodeUtf8(content)]);
  return sha256Of(parts.map((part) => `${part}\0`).join(''));
}
