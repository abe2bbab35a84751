import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { startStandIn } from './stand-in.ts';

const MEGABYTE = randomBytes(1024 * 1024);
const SIZE = 8;

test('a stand-in takes and gives files of any size as they come, and outlives who leaves in the middle', async (t) => {
  const server = await startStandIn({
    name: 'files',
    scenarios: {},
    routes: {
      'PUT /hash': async ({ content }) => {
        const hash = createHash('sha256');
        for await (const piece of content) hash.update(piece);
        return { body: hash.digest() };
      },
      'GET /file': () => ({ body: repeated() }),
    },
  });
  t.after(server.stop);
  const put = (body: ReadableStream) =>
    fetch(`${server.origin}/hash`, {
      method: 'PUT',
      headers: { 'content-type': 'application/octet-stream' },
      body,
      duplex: 'half',
    } as RequestInit);

  const hash = createHash('sha256');
  for await (const piece of repeated()) hash.update(piece);
  const answer = await put(ReadableStream.from(repeated()));
  assert.deepEqual(Buffer.from(await answer.arrayBuffer()), hash.digest());

  const broken = async function* () {
    yield MEGABYTE;
    throw new Error('The caller leaves.');
  };
  await assert.rejects(put(ReadableStream.from(broken())));
  const file = await fetch(`${server.origin}/file`);
  assert.ok(file.body);
  assert.equal((await buffer(file.body)).length, SIZE * MEGABYTE.length);
});

async function* repeated(): AsyncGenerator<Buffer> {
  for (let count = 0; count < SIZE; count += 1) yield MEGABYTE;
}
