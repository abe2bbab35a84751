import { SkillArchiveError } from '../archives/archive-error.ts';

/** What Windows keeps for devices, also with an ending. */
const DEVICE = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: no name may have them.
const FORBIDDEN = /[<>:"|?*\0-\x1f]|[. ]$/;

/** Throws unless the files can lie on Windows too: people take their skills along. */
export function assertPortablePaths(paths: readonly string[]): void {
  const seen = new Set<string>();
  for (const path of paths) {
    const folded = path.toLowerCase();
    if (seen.has(folded)) {
      throw new SkillArchiveError('duplicate-path', 'Duplicate Windows file path.', path);
    }
    seen.add(folded);
    if (path.split('/').some((name) => FORBIDDEN.test(name) || DEVICE.test(name))) {
      throw new SkillArchiveError('unsafe-path', 'Unsafe Windows file path.', path);
    }
  }
}

export function isWindowsDeviceName(name: string): boolean {
  return DEVICE.test(name);
}
