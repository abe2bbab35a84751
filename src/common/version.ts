export interface Version {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  readonly prerelease: readonly (number | string)[];
}

const LENIENT = /^v?(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;
const IDENTIFIERS = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*';
const PATTERN = new RegExp(`^(\\d+\\.\\d+\\.\\d+)(?:-(${IDENTIFIERS}))?(?:\\+${IDENTIFIERS})?$`);
const PADDED_NUMBER = /^0\d+$/;
const LONGEST_VERSION = 80;

/** A version of Semantic Versioning 2.0.0, without a leading "v". */
export function isSemver(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > LONGEST_VERSION) return false;
  const match = PATTERN.exec(value);
  if (!match) return false;
  const [, numbers, prerelease] = match;
  return ![numbers, prerelease]
    .join('.')
    .split('.')
    .some((part) => PADDED_NUMBER.test(part));
}

/** Less strict: a version that nobody would offer may still be the one that runs. */
export function isPrereleaseVersion(text: string): boolean {
  return PATTERN.exec(text)?.[2] !== undefined;
}

/** Reads more than it should have to: old feeds write "v1.2.3" and numbers with leading zeros. */
export function parseSemver(value: unknown): Version | undefined {
  const match = typeof value === 'string' ? LENIENT.exec(value.trim()) : null;
  if (!match) return undefined;
  return {
    major: Number(match[1]),
    minor: Number(match[2]),
    patch: Number(match[3]),
    prerelease:
      match[4]?.split('.').map((part) => (/^\d+$/.test(part) ? Number(part) : part)) ?? [],
  };
}

/** Negative when the first is older. A text that is no version is older than every version. */
export function compareSemver(first: string, second: string): number {
  const a = parseSemver(first);
  const b = parseSemver(second);
  if (!a || !b) return a ? 1 : b ? -1 : first.localeCompare(second);
  return (
    Math.sign(a.major - b.major || a.minor - b.minor || a.patch - b.patch) ||
    comparePrerelease(a.prerelease, b.prerelease)
  );
}

function comparePrerelease(a: Version['prerelease'], b: Version['prerelease']): number {
  if (a.length === 0 || b.length === 0) return Math.sign(b.length - a.length);
  for (const [index, left] of a.entries()) {
    const right = b[index];
    if (right === undefined) return 1;
    if (left === right) continue;
    if (typeof left !== typeof right) return typeof left === 'number' ? -1 : 1;
    return left < right ? -1 : 1;
  }
  return a.length < b.length ? -1 : 0;
}
