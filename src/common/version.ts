export interface Version {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  readonly prerelease: readonly (number | string)[];
}

const LENIENT_SEMVER = /^v?(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;
const IDENTIFIERS = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*';
const STRICT_SEMVER = new RegExp(
  `^(\\d+\\.\\d+\\.\\d+)(?:-(${IDENTIFIERS}))?(?:\\+${IDENTIFIERS})?$`,
);
const PADDED_NUMBER = /^0\d+$/;
const MAX_VERSION_LENGTH = 80;

/** Returns whether the value is valid by Semantic Versioning 2.0.0, without a leading "v". */
export function isSemver(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > MAX_VERSION_LENGTH) return false;
  const match = STRICT_SEMVER.exec(value);
  if (!match) return false;
  const [, numbers, prerelease] = match;
  return ![numbers, prerelease]
    .join('.')
    .split('.')
    .some((part) => PADDED_NUMBER.test(part));
}

/**
 * Returns whether this is a prerelease version. Less strict than `isSemver`, because the running
 * version may be one that would never be released.
 */
export function isPrereleaseVersion(text: string): boolean {
  return STRICT_SEMVER.exec(text)?.[2] !== undefined;
}

/** Parses a version. Accepts "v1.2.3" and leading zeros, because old update feeds contain them. */
export function parseSemver(value: unknown): Version | undefined {
  const match = typeof value === 'string' ? LENIENT_SEMVER.exec(value.trim()) : null;
  if (!match) return undefined;
  return {
    major: Number(match[1]),
    minor: Number(match[2]),
    patch: Number(match[3]),
    prerelease:
      match[4]?.split('.').map((part) => (/^\d+$/.test(part) ? Number(part) : part)) ?? [],
  };
}

/** Returns a negative number if the first is older. Invalid versions are older than valid ones. */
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
