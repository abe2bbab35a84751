import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { FetchOptions } from '../../platform/index.ts';
import { netStoragePut, store } from './storage-put.ts';

const ADDRESS = {
  url: 'https://storage.test/f1',
  headers: { 'Content-Length': '6', 'X-Signed': 'yes' },
};
const BODY = Buffer.from('sixsix');

/** A storage that answers when the test says so. */
function startStorage(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const requests: FetchOptions[] = [];
  const answer = Promise.withResolvers<Response>();
  const put = netStoragePut(async (_url, options = {}) => {
    requests.push(options);
    options.signal?.addEventListener('abort', () => answer.reject(options.signal?.reason));
    return answer.promise;
  });
  return { put, requests, answer: answer.resolve };
}

test('the bytes go as they were signed, tell how far they are, and bring the start of the answer', async (t) => {
  const { put, requests, answer } = startStorage(t);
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
  answer(new Response('x'.repeat(10_000), { status: 403 }));
  assert.deepEqual(await putting, { status: 403, body: 'x'.repeat(4096) });
  t.mock.timers.tick(1000);
  assert.deepEqual(sent, [0, 4, 6]);
  const { headers, redirect, body } = requests[0] ?? {};
  assert.deepEqual([headers, redirect], [{ 'X-Signed': 'yes' }, 'error']);
  assert.equal(body, BODY);
});

test('bytes of which none leaves for a minute are given up, and slow ones are not', async (t) => {
  const { put, requests } = startStorage(t);
  let end: unknown;
  const { signal } = new AbortController();
  void store(put, { ...ADDRESS, body: BODY, signal, onProgress() {} }).then((stored) => {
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
