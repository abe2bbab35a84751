import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseJson } from './records.ts';

test('rejects deeply nested JSON quickly', () => {
  const endless = '['.repeat(8_000_000);
  const began = performance.now();
  assert.equal(parseJson(endless), undefined);
  // The parser alone takes five seconds.
  assert.ok(performance.now() - began < 1000);

  const brackets = '\\"['.repeat(5000);
  for (const text of [`["${brackets}", {"[": "\\\\"}]`, `[${'[],'.repeat(5000)}1]`]) {
    assert.deepEqual(parseJson(text), { value: JSON.parse(text) });
  }
  const deep = '{"\\"":['.repeat(5000) + ']}'.repeat(5000);
  assert.equal(parseJson(deep), undefined);
});
