import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodePlainData, encodePlainData } from './plain-data.ts';

test('plain data comes back as it was, missing values and odd texts included', () => {
  const values: readonly unknown[] = [
    undefined,
    null,
    [undefined, null, [undefined]],
    { a: undefined, b: null, c: { d: [1, undefined] } },
    ['\u0001', '\u0001\u0001x', 'x\u0001', '\\u0001', '\u2028'],
    [undefined, JSON.parse('{"__proto__": "kept", "length": 3}')],
  ];
  for (const value of values) assert.deepEqual(decodePlainData(encodePlainData(value)), value);
});
