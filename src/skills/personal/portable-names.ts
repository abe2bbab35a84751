import { SkillArchiveError } from '../archives/archive-error.ts';

/** Names that Windows reserves for devices, even with an extension. */
const DEVICE = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: Windows forbids control characters.
const FORBIDDEN = /[<>:"|?*\0-\x1f]|[. ]$/;

/** Throws if Windows cannot store files with these paths, because users may change computers. */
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
