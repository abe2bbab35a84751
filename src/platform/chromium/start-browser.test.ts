import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyStartFailure } from './start-browser.ts';

test('tells why a browser did not start', () => {
  const attempts = [
    [0, '', 'profile-in-use'],
    [21, 'The profile appears to be in use by another Chromium process (3).', 'profile-in-use'],
    [1, 'ERROR:ui/ozone/x11:250] Missing X server or $DISPLAY', 'no-x11'],
    [0, 'DevTools remote debugging is disallowed by the system admin.', 'forbidden'],
    [1, 'error while loading shared libraries', 'failed'],
    [null, '', 'failed'],
  ] as const;
  for (const [exitCode, errorOutput, expected] of attempts) {
    const failure = classifyStartFailure({ exitCode, errorOutput, reason: errorOutput });
    assert.equal(failure, expected, errorOutput);
  }
});
