import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compareSemver, isPrereleaseVersion, isSemver } from './version.ts';

test('compares versions by precedence', () => {
  const ascending = [
    'garbage',
    '0.9.0',
    '1.0.0-1',
    '1.0.0-2',
    '1.0.0-10',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-beta',
    '1.0.0',
    'v1.0.1',
    '1.10.0',
  ];
  const shuffled = [...ascending].reverse();
  assert.deepEqual(shuffled.sort(compareSemver), ascending);
  assert.equal(compareSemver('1.0.0+a', 'v1.0.0+b'), 0);
});

test('recognizes valid versions and prereleases', () => {
  const cases: readonly (readonly [value: unknown, version: boolean, prerelease: boolean])[] = [
    ['1.2.3', true, false],
    ['1.2.3-rc.1+build.7', true, true],
    ['1.2.3+build-7', true, false],
    ['v1.2.3', false, false],
    ['01.2.3', false, false],
    ['1.2.3-01', false, true],
    ['1.2.3-0a+001', true, true],
    ['1.2.3-a..b', false, false],
    [`1.2.3-${'a'.repeat(80)}`, false, true],
    [123, false, false],
  ];
  for (const [value, version, prerelease] of cases) {
    assert.equal(isSemver(value), version, String(value));
    assert.equal(isPrereleaseVersion(String(value)), prerelease, String(value));
  }
});
