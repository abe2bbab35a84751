import assert from 'node:assert/strict';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { serveForTest } from '../../peers/common/listen.ts';
import type { NetworkFetch } from '../platform/platform.ts';
import {
  type AppServerRequest,
  askAppServer,
  authorizedScope,
  joinUrl,
  sendAuthorized,
  sendBounded,
} from './server-requests.ts';
import { openAppServerStream } from './server-stream.ts';
import type { SessionState } from './session.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';

test('sends requests as the signed-in user, and no id leads to another path', async (t) => {
  const received: string[] = [];
  const { origin: appOrigin } = await serveForTest(t, async (message, response) => {
    const { authorization, 'content-type': type = '' } = message.headers;
    if (message.url?.endsWith('/silent')) return;
    if (authorization !== 'Bearer new') return void response.writeHead(401).end();
    const body = new Response(await buffer(message), { headers: { 'content-type': type } });
    const sent = type.startsWith('multipart/') ? (await body.formData()).get('name') : body.text();
    received.push(`${message.method} ${message.url} ${await sent}`);
    response.end(message.url?.endsWith('/list') ? '[]' : '{"a":1}');
  });
  let renewals = 0;
  let state: SessionState = { ...SIGNED_IN, workspaceSlug: 'acme' };
  const session = {
    getState: () => state,
    getAccessToken: async () => 'old',
    async refreshAccessToken() {
      renewals += 1;
      return 'new';
    },
  };
  const ask = async (asked: AppServerRequest) => {
    const response = await askAppServer({ appOrigin, session, request: fetch }, asked);
    const { kind } = response;
    return kind === 'answered' ? [response.status, response.ok, response.body] : kind;
  };
  const form = new FormData();
  form.set('name', 'a\r\n"b"');

  const found = [200, true, { a: 1 }];
  const query = { q: 'a b', cursor: undefined, limit: 5 };
  assert.deepEqual(await ask({ path: ['files', 'a/b?'], query }), found);
  assert.deepEqual(await ask({ method: 'POST', path: ['x'], body: { b: 2 } }), found);
  assert.deepEqual(await ask({ method: 'POST', path: ['x'], body: form }), found);
  assert.deepEqual(await ask({ path: ['api', 'list'], outsideWorkspace: true }), [200, true, null]);
  assert.equal(renewals, 4);
  assert.deepEqual(await ask({ path: ['x'], renewsToken: false }), [401, false, null]);
  assert.equal(renewals, 4);
  assert.deepEqual(received.splice(0), [
    'GET /s/acme/api/files/a%2Fb%3F?q=a+b&limit=5 ',
    'POST /s/acme/api/x {"b":2}',
    'POST /s/acme/api/x a\r\n"b"',
    'GET /api/list ',
  ]);

  for (const id of ['', '.', '..', '\ud83d']) {
    assert.deepEqual(await ask({ method: 'DELETE', path: ['files', id] }), [
      404,
      false,
      { error: 'not_found' },
    ]);
  }
  assert.deepEqual(received, []);

  assert.equal(await ask({ path: ['silent'], timeoutMs: 50 }), 'timeout');
  const reset = new AbortController();
  const cancelled = { path: ['silent'], signal: reset.signal };
  const dropped = ask({ ...cancelled, alive: () => !reset.signal.aborted });
  const broken = ask(cancelled);
  reset.abort();
  assert.equal(await dropped, 'signed-out');
  assert.equal(await broken, 'unreachable');
  assert.equal(await ask({ path: ['x'], workspaceSlug: 'other' }), 'signed-out');
  state = SIGNED_IN;
  assert.equal(await ask({ path: ['x'] }), 'signed-out');
});

test('takes only a web page for a response of something in between', async () => {
  const session = createScriptedSession({ ...SIGNED_IN, workspaceSlug: 'acme' }).session;
  const page = '\n<h1>Please sign in</h1>';
  for (const [status, type, body, expected] of [
    [200, 'text/html; charset=utf-8', page, 'unreachable'],
    [401, 'text/html', page, 'unreachable'],
    [403, 'Text/HTML', page, 'unreachable'],
    [404, 'text/html', page, 'unreachable'],
    // The server's own proxy sends these.
    [413, 'text/html', page, 'answered'],
    [429, 'text/html', page, 'answered'],
    [502, 'text/html', page, 'answered'],
    [403, 'text/html', 'Forbidden', 'answered'],
    [404, 'text/html', null, 'answered'],
    [428, '', null, 'answered'],
  ] as const) {
    const request = async () => new Response(body, { status, headers: { 'content-type': type } });
    const access = { appOrigin: 'https://app.test', session, request };
    const response = await askAppServer(access, { path: ['x'], renewsToken: false });
    assert.equal(response.kind, expected, `${status} ${type} ${body}`);
    if (response.kind === 'answered') assert.equal(response.status, status);
  }
});

test('renews a token that is refused with a web page, which may be the server’s or a hotel’s', async () => {
  const session = {
    getState: () => ({ ...SIGNED_IN, workspaceSlug: 'acme' }),
    getAccessToken: async () => 'old',
    refreshAccessToken: async () => 'new',
  };
  const page = { status: 401, headers: { 'content-type': 'text/html' } };
  const { signal } = new AbortController();
  for (const [accepted, expected] of [
    ['Bearer new', 'answered'],
    ['room 12', 'unreachable'],
  ]) {
    const request: NetworkFetch = async (_, { headers } = {}) =>
      new Headers(headers).get('authorization') === accepted
        ? Response.json({})
        : new Response('<h1>Authorization required</h1>', page);
    const access = { appOrigin: 'https://app.test', session, request };
    assert.equal((await askAppServer(access, { path: ['x'] })).kind, expected);
    const stream = await openAppServerStream(access, { path: ['x'], headers: {}, signal });
    assert.equal(stream.kind, expected);
  }
});

test('lets a large transfer take any time, as long as there is progress', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const request: NetworkFetch = async (_, { signal, onSent } = {}) => {
    async function* steps() {
      for (const piece of ['{"a":', '1', '}']) {
        t.mock.timers.tick(40_000);
        signal?.throwIfAborted();
        yield Buffer.from(piece);
      }
    }
    t.mock.timers.tick(40_000);
    onSent?.(1);
    return new Response(ReadableStream.from(steps()));
  };
  const options = { request, url: 'https://app.test', method: 'POST', body: {}, timeoutMs: 60_000 };
  assert.equal((await sendBounded(options)).kind, 'timeout');
  assert.equal((await sendBounded({ ...options, limitsSilence: true })).kind, 'answered');
});

test('limits the time until the body is read, and tells a timeout from a cancelled request', async (t) => {
  const { origin: url } = await serveForTest(t, (_request, response) => {
    response.writeHead(200);
    response.write('{');
  });
  const options = { request: fetch, url, method: 'GET' };

  assert.equal((await sendBounded({ ...options, timeoutMs: 50 })).kind, 'timeout');

  const abort = new AbortController();
  const cancelled = sendBounded({ ...options, signal: abort.signal });
  abort.abort();
  for (const response of [
    await cancelled,
    await sendBounded({ ...options, signal: abort.signal }),
    await sendBounded({ ...options, url: 'http://127.0.0.1:1/' }),
  ]) {
    assert.equal(response.kind, 'unreachable');
  }
});

test('ends a scope with its user and its workspace', () => {
  const ann = { ...SIGNED_IN, workspaceSlug: 'a b' };
  const { session, change } = createScriptedSession(ann);
  const scope = authorizedScope(session, 'https://app.test//');
  const url = scope?.urlOf({ path: ['files'], query: { x: 1 } });
  assert.equal(url, 'https://app.test/s/a%20b/api/files?x=1');
  for (const [next, current] of [
    [{ ...ann, organizationName: 'new' }, true],
    [{ ...ann, user: { id: 'ben' } }, false],
    [{ ...ann, workspaceSlug: 'other' }, false],
    [{ status: 'signed-out', reason: 'signed-out' }, false],
  ] as const) {
    change(next);
    assert.equal(scope?.stillCurrent(), current);
  }
  change({ ...ann, workspaceSlug: undefined });
  assert.equal(authorizedScope(session, 'https://app.test'), null);
  assert.equal(joinUrl('https://app.test', '/api/workspace'), 'https://app.test/api/workspace');
});

test('renews a refused token once, and drops responses after the session has ended', async () => {
  const cases: readonly {
    readonly statuses: readonly number[];
    readonly renewed?: string | null;
    /** The session ends during this request. */
    readonly endsAt?: number;
    readonly result: number | 'signed-out';
    readonly released: readonly number[];
  }[] = [
    { statuses: [200], result: 200, released: [] },
    { statuses: [401, 200], result: 200, released: [401] },
    { statuses: [401, 401], result: 401, released: [401] },
    { statuses: [401], renewed: null, result: 'signed-out', released: [401] },
    { statuses: [200], endsAt: 1, result: 'signed-out', released: [200] },
    { statuses: [401], endsAt: 1, result: 'signed-out', released: [401] },
  ];
  for (const { statuses, renewed = 'new', endsAt, result, released } of cases) {
    const sent: string[] = [];
    const freed: number[] = [];
    const exchange = await sendAuthorized<number>({
      session: { getAccessToken: async () => 'old', refreshAccessToken: async () => renewed },
      stillCurrent: () => sent.length !== endsAt,
      async send(token) {
        sent.push(token);
        return statuses[sent.length - 1] ?? assert.fail('one request too many');
      },
      unauthorized: (status) => status === 401,
      release: (status) => freed.push(status),
    });
    assert.equal(exchange.kind === 'answered' ? exchange.response : exchange.kind, result);
    assert.deepEqual(sent, ['old', 'new'].slice(0, statuses.length));
    assert.deepEqual(freed, released);
  }
});
