import { numberFileName, shortenFileName } from '../../common/file-names.ts';
import { onePerKey } from '../../common/one-per-key.ts';
import { MAX_MATERIAL_NAME_LENGTH } from '../assistants/records.ts';

/** Turns a name into one that Team Space and the apps of colleagues accept. */
export function folderSegment(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are replaced too.
  const safe = name.replace(/[\0-\x1f\x7f/\\]/g, '_').trim();
  const segment = shortenFileName(safe, MAX_MATERIAL_NAME_LENGTH).trim();
  return ['', '.', '..'].includes(segment) ? '_' : segment;
}

/** Returns the name, with the first free number if it is taken. `isTaken` gets it in lower case. */
export function findFreeName(name: string, isTaken: (name: string) => boolean): string {
  let free = name;
  for (let number = 2; isTaken(free.toLowerCase()); number += 1) {
    free = numberFileName(name, number, MAX_MATERIAL_NAME_LENGTH);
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
