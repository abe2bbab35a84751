import { extname } from 'node:path';
import { onePerKey } from '../../common/one-per-key.ts';

const MAX_NAME_LENGTH = 255;

/** A name that Team Space takes. */
export function folderSegment(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
  const safe = name.replace(/[\0-\x1f\x7f/\\]/g, '_').trim();
  const cut = safe.slice(0, MAX_NAME_LENGTH);
  return ['', '.', '..'].includes(cut) ? '_' : cut;
}

/** The name, or with the first number that makes it another one. Letter case does not count there. */
export function findFreeName(name: string, isTaken: (name: string) => boolean): string {
  const ending = extname(name);
  const stem = name.slice(0, name.length - ending.length);
  let free = name;
  for (let number = 2; isTaken(free.toLowerCase()); number += 1) {
    const mark = ` (${number})${ending}`;
    free = stem.slice(0, MAX_NAME_LENGTH - mark.length) + mark;
  }
  return free;
}

/**
 * For files that lie in one folder and below it, by the names that lead to each: where they go in Team
 * Space. Two names that would be one there stay two, and are the same at every upload.
 */
export function createTargetNames(): (names: readonly string[]) => readonly string[] {
  /** By the place that they have here: what its entries are called there. */
  const givenIn = onePerKey(() => new Map<string, string>());

  return (names) =>
    names.map((name, depth) => {
      const given = givenIn(names.slice(0, depth).join('\0'));
      const taken = () => [...given.values()].map((other) => other.toLowerCase());
      const target =
        given.get(name) ?? findFreeName(folderSegment(name), (free) => taken().includes(free));
      given.set(name, target);
      return target;
    });
}
