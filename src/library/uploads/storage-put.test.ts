import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { FetchOptions } from '../../platform/index.ts';
import { netStoragePut, putToStorage } from './storage-put.ts';

const ADDRESS = {
  url: 'https://storage.test/f1',
  headers: { 'Content-Length': '6', 'X-Signed': 'yes' },
};
const BODY = Buffer.from('sixsix');

/** Requests stay open until the test responds. */
function startStorage(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const requests: FetchOptions[] = [];
  const response = Promise.withResolvers<Response>();
  const put = netStoragePut(async (_url, options = {}) => {
    requests.push(options);
    options.signal?.addEventListener('abort', () => response.reject(options.signal?.reason));
    return response.promise;
  });
  return { put, requests, response: response.resolve };
}

test('sends the signed headers, reports progress, and returns the start of the response', async (t) => {
  const { put, requests, response } = startStorage(t);
  const sent: number[] = [];
  const request = { ...ADDRESS, body: BODY, signal: new AbortController().signal };
  const onProgress = (bytes: number) => void sent.push(bytes);
  await assert.rejects(
    put({ ...request, body: Buffer.from('five5'), onProgress }),
    /signed length/,
  );
  assert.equal(requests.length, 0);

  const putting = put({ ...request, onProgress });
  t.mock.timers.tick(250);
  requests[0]?.onSent?.(4);
  t.mock.timers.tick(250);
  response(new Response('x'.repeat(10_000), { status: 403 }));
  assert.deepEqual(await putting, { status: 403, body: 'x'.repeat(4096) });
  t.mock.timers.tick(1000);
  assert.deepEqual(sent, [0, 4, 6]);
  const { headers, redirect, body } = requests[0] ?? {};
  assert.deepEqual([headers, redirect], [{ 'X-Signed': 'yes' }, 'error']);
  assert.equal(body, BODY);
});

test('ends an upload that stalls for a minute, but not a slow one', async (t) => {
  const { put, requests } = startStorage(t);
  let end: unknown;
  const { signal } = new AbortController();
  void putToStorage(put, { ...ADDRESS, body: BODY, signal, onProgress() {} }).then((stored) => {
    end = stored;
  });
  for (const bytes of [1, 2, 3]) {
    t.mock.timers.tick(50_000);
    requests[0]?.onSent?.(bytes);
    t.mock.timers.tick(250);
  }
  t.mock.timers.tick(59_000);
  await setImmediate();
  assert.equal(end, undefined);
  t.mock.timers.tick(1000);
  await setImmediate();
  assert.deepEqual(end, { kind: 'offline' });
  assert.equal(requests[0]?.signal?.aborted, true);
});
