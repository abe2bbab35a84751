import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { test } from 'node:test';
import { getRunInfo } from './run-info.ts';

test('the place of the code is a plain path, by which programs can be started', () => {
  assert.equal(getRunInfo().directory, resolve(import.meta.dirname, '../../..'));
});
