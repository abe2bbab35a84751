import assert from 'node:assert/strict';
import { once } from 'node:events';
import { Agent, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { serveForTest } from '../../../peers/common/listen.ts';
import type { FetchOptions } from '../../platform/index.ts';
import { createSystemFeishuHttp } from './http.ts';
import { feishuNetworkTarget } from './target.ts';

test('allows only secure addresses of Feishu', () => {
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

/** Relays a request. Returns the response or error code, and the requests that Feishu got. */
async function relay(t: TestContext, responses: readonly Response[], init: RequestInit = {}) {
  const requests: string[] = [];
  let next = 0;
  let failure: unknown;
  const http = createSystemFeishuHttp(async (url, { method, headers, body }: FetchOptions = {}) => {
    const secret = headers?.authorization ?? 'nothing';
    requests.push([method, url, secret, headers?.['content-type'], body && 'body'].join(' '));
    const response = responses[Math.min(next, responses.length - 1)];
    next += 1;
    return response?.clone() ?? Response.error();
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
  return { outcome: failure ?? text, requests };
}

const redirect = (status: number, location?: string) =>
  new Response(null, { status, headers: location === undefined ? {} : { location } });

test('passes on a body only if there is one, and never twice after a redirect', async (t) => {
  const done = new Response('done');
  const post = { method: 'POST', body: 'x' };
  const first = 'GET https://open.feishu.cn/a secret text/plain ';
  for (const [responses, request, outcome, ...requests] of [
    [[done], { method: 'DELETE' }, 'done', 'DELETE https://open.feishu.cn/a secret text/plain '],
    [[done], { method: 'POST' }, 'done', 'POST https://open.feishu.cn/a secret text/plain '],
    [
      [done],
      { method: 'DELETE', body: '{}' },
      'done',
      'DELETE https://open.feishu.cn/a secret text/plain body',
    ],
    [
      [redirect(307, '/b'), done],
      {},
      'done',
      first,
      'GET https://open.feishu.cn/b secret text/plain ',
    ],
    [
      [redirect(302, 'https://other.feishu.cn/'), done],
      {},
      'done',
      first,
      'GET https://other.feishu.cn/ nothing text/plain ',
    ],
    [[redirect(302, 'https://example.com/')], {}, 'invalid-target', first],
    [[redirect(302, 'https://127.0.0.1/')], {}, 'invalid-target', first],
    [[redirect(302)], {}, 'redirect-limit', first],
    [[redirect(302, '/a')], {}, 'redirect-limit', ...Array.from({ length: 6 }, () => first)],
    [
      [redirect(303, '/b'), done],
      post,
      'done',
      'POST https://open.feishu.cn/a secret text/plain body',
      'GET https://open.feishu.cn/b secret  ',
    ],
    [
      [redirect(307, '/b'), done],
      post,
      'write-redirect-refused',
      'POST https://open.feishu.cn/a secret text/plain body',
    ],
    [
      [redirect(302, '/b'), done],
      { ...post, method: 'PUT' },
      'write-redirect-refused',
      'PUT https://open.feishu.cn/a secret text/plain body',
    ],
  ] as const) {
    const relayed = await relay(t, responses, request);
    assert.deepEqual([relayed.outcome, ...relayed.requests], [outcome, ...requests]);
  }
});

test('aborts a response that does not end before the timeout', async (t) => {
  const endless = new Response(
    new ReadableStream({ start: (body) => body.enqueue(Buffer.from('a')) }),
  );
  const headers = { 'x-ravk-feishu-timeout': '50' };
  await assert.rejects(relay(t, [endless], { headers }), /terminated/);
});

test('reuses a connection after Feishu has responded before the end of the body', async (t) => {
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
  const [response] = await once(upload, 'response');
  assert.equal(await text(response), 'enough');
  upload.end(half);
  const [next] = await once(request(origin, { agent }).end(), 'response');
  assert.equal(await text(next), 'enough');
});
