import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { request } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { startStandIn } from './stand-in.ts';

const MEGABYTE = randomBytes(1024 * 1024);
const SIZE = 8;

test('receives and sends large files as streams, and survives a client that disconnects', async (t) => {
  const arrived = Promise.withResolvers<void>();
  const hasLeft = () => server.requests.some(({ path, leftAt }) => path === '/late' && leftAt);
  const server = await startStandIn({
    name: 'files',
    scenarios: {},
    routes: {
      'PUT /hash': async ({ content }) => {
        const hash = createHash('sha256');
        for await (const piece of content) hash.update(piece);
        return { body: hash.digest() };
      },
      'PUT /late': async ({ content }) => {
        arrived.resolve();
        while (!hasLeft()) await setImmediate();
        return { body: await buffer(content) };
      },
      'GET /file': () => ({ body: repeated() }),
      'GET /broken': () => {
        throw new Error('A fault of this route.');
      },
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
  const response = await put(ReadableStream.from(repeated()));
  assert.deepEqual(Buffer.from(await response.arrayBuffer()), hash.digest());

  const broken = async function* () {
    yield MEGABYTE;
    throw new Error('The client disconnects.');
  };
  await assert.rejects(put(ReadableStream.from(broken())));

  // The whole file has arrived, but the route has not read it yet.
  const headers = { 'content-type': 'application/octet-stream' };
  const upload = request(`${server.origin}/late`, { method: 'PUT', headers });
  upload.on('error', () => {});
  upload.end('a short file');
  await arrived.promise;
  upload.destroy();
  while (!hasLeft()) await setImmediate();

  t.mock.method(console, 'error', () => {});
  assert.equal((await fetch(`${server.origin}/broken`)).status, 500);
  const file = await fetch(`${server.origin}/file`);
  assert.ok(file.body);
  assert.equal((await buffer(file.body)).length, SIZE * MEGABYTE.length);
});

async function* repeated(): AsyncGenerator<Buffer> {
  for (let count = 0; count < SIZE; count += 1) yield MEGABYTE;
}
