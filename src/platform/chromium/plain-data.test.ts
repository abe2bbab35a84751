import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  decodePlainData,
  encodePlainData,
  packParts,
  serializePlainData,
  unpackParts,
} from './plain-data.ts';
import { createPlainDataReader } from './plain-data-reader.ts';

const bytes = new Uint8Array([0, 10, 255]);
const longText = '长'.repeat(200_000);

/** Reads parts in the way that a page fetches them. */
async function throughBytes(value: unknown): Promise<unknown> {
  const written = Buffer.concat([...packParts(serializePlainData(value).parts)]);
  const read = createPlainDataReader();
  let end = 0;
  let data: unknown;
  for await (const part of unpackParts(async (length) => {
    end += length;
    return new Uint8Array(written.subarray(end - length, end));
  })) {
    data = read(part)?.data;
  }
  assert.equal(end, written.length);
  return data;
}

test('restores plain data with missing values, bytes and unusual texts', async () => {
  const values: readonly unknown[] = [
    undefined,
    null,
    [undefined, null, [undefined]],
    { a: undefined, b: null, c: { d: [1, undefined] } },
    ['\u0001', '\u0001\u0001x', '\u0001b0', 'x\u0001', '\\u0001', '\u2028', '\n', ''],
    [undefined, JSON.parse('{"__proto__": "kept", "length": 3}')],
    [bytes, 'between', { bytes, none: new Uint8Array() }],
    {
      nodes: Array.from({ length: 20_000 }, (_, id) => ({
        id,
        name: `${id} 号`,
        parent: undefined,
      })),
    },
    [[longText, [longText, bytes, []]], longText, bytes],
  ];
  for (const value of values) {
    const copy = structuredClone(value);
    assert.deepEqual(decodePlainData(encodePlainData({ value })), { value: copy });
    assert.deepEqual(await throughBytes(value), copy);
    assert.deepEqual(value, copy);
  }
});

test('uses `toJSON`, except for bytes', () => {
  const date = new Date(0);
  assert.deepEqual(decodePlainData(encodePlainData([date, Buffer.from(bytes)])), [
    date.toJSON(),
    bytes,
  ]);
});
