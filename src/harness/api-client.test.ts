import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { serveForTest } from '../../peers/common/listen.ts';
import { cookiePair, createHarnessApi } from './api-client.ts';

/** Starts a harness that accepts only its latest cookie, and a client for it. */
async function start(t: TestContext) {
  const harness = { cookie: 'a=1', token: 'one two&three', refusing: 401, gone: false };
  const seen: string[] = [];
  async function handle(request: IncomingMessage, response: ServerResponse) {
    const { method, url, headers } = request;
    seen.push(`${method} ${url} ${headers.cookie ?? '-'} ${await text(request)}`);
    if (method === 'GET') {
      const known = new URL(url ?? '', 'http://a').searchParams.get('token') === harness.token;
      if (known) response.setHeader('set-cookie', ['odd; a=b', `${harness.cookie}; Path=/`]);
      response.writeHead(302, { location: '/elsewhere' }).end('moved');
    } else if (headers.cookie === harness.cookie) response.end('{"kind":"ok"}');
    else response.writeHead(harness.refusing).end('no');
  }
  const [first, second] = [await serveForTest(t, handle), await serveForTest(t, handle)];
  let url: string | undefined = `${first.origin}/page?a=b`;
  let token: string | undefined = harness.token;
  const call = createHarnessApi({
    request: fetch,
    harnessUrl: () => url,
    authToken: () => token,
    timeoutMs: 5000,
  });
  return {
    harness,
    second: second.origin,
    call,
    move: (to: string | undefined) => {
      url = to;
    },
    setToken: (to: string | undefined) => {
      token = to;
    },
    /** Returns the requests since the last call. */
    heard: () => seen.splice(0),
  };
}

test('opens the API once per harness with the launch token, and again when the cookie was refused', async (t) => {
  const { harness, second, call, move, setToken, heard } = await start(t);
  const trade = 'GET /?token=one+two%26three - ';
  assert.equal(await (await call('/api/look', { a: 1 })).text(), '{"kind":"ok"}');
  await call('/api/look', null);
  assert.deepEqual(heard(), [trade, 'POST /api/look a=1 {"a":1}', 'POST /api/look a=1 null']);

  harness.cookie = 'b=2';
  assert.equal((await call('/api/look', 1)).status, 200);
  assert.deepEqual(heard(), ['POST /api/look a=1 1', trade, 'POST /api/look b=2 1']);

  move(second);
  await call('/api/look', 2);
  assert.deepEqual(heard(), [trade, 'POST /api/look b=2 2']);

  harness.cookie = 'c=3';
  harness.refusing = 404;
  assert.equal((await call('/api/look', 3)).status, 404);
  assert.equal(heard().length, 1);

  harness.refusing = 401;
  setToken('old');
  await assert.rejects(call('/api/look', 4), /^Error: Harness refused the launch token$/);
  setToken(undefined);
  await assert.rejects(call('/api/look', 5), /refused/);
  assert.deepEqual(heard().slice(-1), ['POST /api/look - 5']);
  move(undefined);
  await assert.rejects(call('/api/look', 6), /^Error: Harness is not running$/);
  assert.deepEqual(heard(), []);
});

test('uses the first cookie that has a name and a value', () => {
  assert.equal(cookiePair(['odd; a=b', ' a=b=c ; Path=/', 'd=e']), 'a=b=c');
  assert.equal(cookiePair(['', 'odd']), undefined);
});
