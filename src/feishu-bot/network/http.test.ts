import assert from 'node:assert/strict';
import { once } from 'node:events';
import { Agent, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { serveForTest } from '../../../peers/common/listen.ts';
import type { FetchOptions } from '../../platform/index.ts';
import { createSystemFeishuHttp } from './http.ts';
import { feishuNetworkTarget } from './target.ts';

test('only Feishu can be reached, by its secure port', () => {
  const longest = `https://feishu.cn/${'x'.repeat(16_384 - 18)}`;
  for (const [target, url] of [
    ['https://OPEN.FEISHU.CN:443/#', 'https://open.feishu.cn/'],
    ['https://a.b.feishu.cn/c?d', 'https://a.b.feishu.cn/c?d'],
    [longest, longest],
    [`${longest}x`, undefined],
    ['http://open.feishu.cn/', undefined],
    ['wss://open.feishu.cn/', undefined],
    ['https://open.feishu.cn:8443/', undefined],
    ['https://u@open.feishu.cn/', undefined],
    ['https://open.feishu.cn/#a', undefined],
    ['https://evilfeishu.cn/', undefined],
    ['https://feishu.cn.example.com/', undefined],
    ['feishu.cn', undefined],
    [undefined, undefined],
  ] as const) {
    if (url) assert.equal(feishuNetworkTarget(target), url);
    else assert.throws(() => feishuNetworkTarget(target), { code: 'invalid-target' }, target);
  }
  assert.equal(feishuNetworkTarget('wss://feishu.cn/a', 'wss:'), 'wss://feishu.cn/a');
});

/** Relays one request; answers what came of it, and what was asked of Feishu. */
async function relay(t: TestContext, answers: readonly Response[], init: RequestInit = {}) {
  const asked: string[] = [];
  let next = 0;
  let failure: unknown;
  const http = createSystemFeishuHttp(async (url, { method, headers, body }: FetchOptions = {}) => {
    const secret = headers?.authorization ?? 'nothing';
    asked.push([method, url, secret, headers?.['content-type'], body && 'body'].join(' '));
    const answer = answers[Math.min(next, answers.length - 1)];
    next += 1;
    return answer?.clone() ?? Response.error();
  });
  const { origin } = await serveForTest(t, (incoming, response) => {
    http(incoming, response, 'https://open.feishu.cn/a').catch((error) => {
      failure = error.code;
      if (response.headersSent) response.destroy();
      else response.writeHead(502).end();
    });
  });
  const headers = {
    authorization: 'Bearer of the app',
    'x-ravk-feishu-upstream-authorization': 'secret',
    'content-type': 'text/plain',
  };
  const response = await fetch(origin, { headers, ...init });
  const text = await response.text();
  return { outcome: failure ?? text, asked };
}

const moved = (status: number, location?: string) =>
  new Response(null, { status, headers: location === undefined ? {} : { location } });

test('a redirect is followed within Feishu, and nothing that was written is sent twice', async (t) => {
  const done = new Response('done');
  const post = { method: 'POST', body: 'x' };
  const first = 'GET https://open.feishu.cn/a secret text/plain ';
  for (const [answers, request, outcome, ...asked] of [
    [
      [moved(307, '/b'), done],
      {},
      'done',
      first,
      'GET https://open.feishu.cn/b secret text/plain ',
    ],
    [
      [moved(302, 'https://other.feishu.cn/'), done],
      {},
      'done',
      first,
      'GET https://other.feishu.cn/ nothing text/plain ',
    ],
    [[moved(302, 'https://example.com/')], {}, 'invalid-target', first],
    [[moved(302, 'https://127.0.0.1/')], {}, 'invalid-target', first],
    [[moved(302)], {}, 'redirect-limit', first],
    [[moved(302, '/a')], {}, 'redirect-limit', ...Array.from({ length: 6 }, () => first)],
    [
      [moved(303, '/b'), done],
      post,
      'done',
      'POST https://open.feishu.cn/a secret text/plain body',
      'GET https://open.feishu.cn/b secret  ',
    ],
    [
      [moved(307, '/b'), done],
      post,
      'write-redirect-refused',
      'POST https://open.feishu.cn/a secret text/plain body',
    ],
    [
      [moved(302, '/b'), done],
      { ...post, method: 'PUT' },
      'write-redirect-refused',
      'PUT https://open.feishu.cn/a secret text/plain body',
    ],
  ] as const) {
    const relayed = await relay(t, answers, request);
    assert.deepEqual([relayed.outcome, ...relayed.asked], [outcome, ...asked]);
  }
});

test('an answer that does not end in time is cut off, however it began', async (t) => {
  const endless = new Response(
    new ReadableStream({ start: (body) => body.enqueue(Buffer.from('a')) }),
  );
  const headers = { 'x-ravk-feishu-timeout': '50' };
  await assert.rejects(relay(t, [endless], { headers }), /terminated/);
});

test('an early answer leaves the way free for the next request', async (t) => {
  const http = createSystemFeishuHttp(async (_url, { body } = {}) => {
    if (typeof body === 'object' && !(body instanceof Uint8Array))
      for await (const _ of body) break;
    return new Response('enough');
  });
  const { origin } = await serveForTest(t, (incoming, response) =>
    http(incoming, response, 'https://open.feishu.cn/'),
  );
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  t.after(() => agent.destroy());
  const upload = request(origin, { agent, method: 'POST' });
  const half = Buffer.alloc(5 * 1024 * 1024);
  upload.write(half);
  const [answer] = await once(upload, 'response');
  assert.equal(await text(answer), 'enough');
  upload.end(half);
  const [next] = await once(request(origin, { agent }).end(), 'response');
  assert.equal(await text(next), 'enough');
});
