import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { test } from 'node:test';
import { getRunInfo } from './run-info.ts';

test('returns the code’s folder as a path that can start programs', () => {
  assert.equal(getRunInfo().directory, resolve(import.meta.dirname, '../../..'));
});
