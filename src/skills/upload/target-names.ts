import { numberFileName, shortenFileName } from '../../common/file-names.ts';
import { onePerKey } from '../../common/one-per-key.ts';
import { MAX_MATERIAL_NAME_LENGTH } from '../assistants/records.ts';

/** Turns a name into one that Team Space and the apps of colleagues accept. */
export function toTeamSpaceName(name: string): string {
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
 * Returns a function that turns the path of a file in a material into its path in Team Space. Names
 * that would be the same there get a number. The result is the same for every upload.
 */
export function createTargetNames(): (names: readonly string[]) => readonly string[] {
  /** Names of entries in Team Space by their local names, for each local folder. */
  const namesIn = onePerKey(() => new Map<string, string>());

  return (names) =>
    names.map((name, depth) => {
      const given = namesIn(names.slice(0, depth).join('\0'));
      const taken = () => [...given.values()].map((other) => other.toLowerCase());
      const target =
        given.get(name) ?? findFreeName(toTeamSpaceName(name), (free) => taken().includes(free));
      given.set(name, target);
      return target;
    });
}
