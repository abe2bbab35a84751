import { sha256Of } from '../../common/sha256.ts';
import { decodeUtf8 } from './decode-utf8.ts';

/** A file of a skill. The path has "/" between folders. */
export interface SkillFile {
  readonly path: string;
  readonly content: Uint8Array;
}

/** An order that is the same on every computer, whatever language it speaks. */
export function compareCodeUnits(left: string, right: string): -1 | 0 | 1 {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

/**
 * The one hash of a skill's files, in whatever order they are given. Throws for a file that is not
 * UTF-8. A byte-order mark makes no difference.
 */
export function skillContentHash(files: readonly SkillFile[]): string {
  const sorted = files.toSorted((left, right) => compareCodeUnits(left.path, right.path));
  const parts = sorted.flatMap(({ path, content }) => [path, decodeUtf8(content)]);
  return sha256Of(parts.map((part) => `${part}\0`).join(''));
}
