import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer, json } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { issueAccessToken } from '../../../peers/common/access-token.ts';
import { createKeyring } from '../../../peers/common/keyring.ts';
import { serveForTest } from '../../../peers/common/listen.ts';
import { TEST_USERS } from '../../../peers/common/test-users.ts';
import { approveSignIn } from '../../../peers/mcp-server/approve-sign-in.ts';
import { startMcpServer } from '../../../peers/mcp-server/main.ts';
import { sendHttpRequest } from '../../common/http-request.ts';
import { parseJsonObject } from '../../common/records.ts';
import type { BridgeTool } from '../../harness/index.ts';
import { createEnabledConnectorsStore } from '../enabled-connectors.ts';
import { createCredentialStore } from '../encrypted-records.ts';
import { createConnectorOAuthClient } from '../oauth/client.ts';
import type { OAuthDiscovery } from '../oauth/discovery.ts';
import { createConnectorGrants } from '../oauth/grants.ts';
import type { ManagedTokenOutcome } from '../oauth/managed-token-source.ts';
import {
  type ConnectorController,
  type ConnectorControllerOptions,
  type ConnectorStatus,
  createConnectorController,
} from './controller.ts';

/**
 * Starts a service and the app's stores. Each `createController` uses the same stores, as after a
 * restart of the app.
 */
async function start(t: TestContext, service: 'notes' | 'clock' | 'handbook' = 'notes') {
  const kind = service === 'handbook' ? 'internal' : 'external';
  const server = await startMcpServer({ kind, authOrigin: '' });
  const folder = mkdtempSync(join(tmpdir(), 'orvane-controller-'));
  t.after(async () => {
    await server.stop();
    rmSync(folder, { recursive: true });
  });
  const keyring = createKeyring();
  const store = createCredentialStore(folder, keyring);
  const enabled = createEnabledConnectorsStore(folder);
  const log: string[] = [];
  const browser = { use: (url: string): Promise<unknown> => approveSignIn(url) };
  const oauthClient = createConnectorOAuthClient({
    onUnopened() {},
    onAuthorized() {},
    identity: {},
    log: (line) => log.push(line),
    openExternal: async (url) => void (await browser.use(url)),
  });
  const revoked: string[] = [];
  const tokenRevoker: ConnectorControllerOptions['tokenRevoker'] = {
    revoke: async ({ credentials, userId }) => {
      revoked.push(`${credentials.refreshToken} ${userId === null ? 'unused' : 'used'}`);
      return 'revoked';
    },
  };
  const grants = createConnectorGrants({ store, oauthClient, tokenRevoker });

  function createController(changes: Partial<ConnectorControllerOptions> = {}) {
    const published: string[][] = [];
    const statuses: string[] = [];
    const controller: ConnectorController = createConnectorController({
      connectorId: service,
      storageKey: 'key',
      clientName: 'Orvane',
      mcpEndpointUrl: `${server.origin}/${service}/mcp`,
      resourceMetadataUrl: `${server.origin}/.well-known/oauth-protected-resource/${service}/mcp`,
      secretStore: store,
      grants,
      oauthClient,
      enabledConnectorsStore: enabled,
      tokenRevoker,
      bridge: { setTools: (tools) => published.push(tools.map(({ name }: BridgeTool) => name)) },
      requestTimeoutMs: 1000,
      connectTimeoutMs: 1000,
      log: (line) => log.push(line),
      onChanged: () => statuses.push(controller.status.kind),
      ...changes,
    });
    return { controller, published, statuses };
  }

  /** Counts the requests with an MCP method or an OAuth grant type. */
  const count = (what: string) =>
    server.requests.filter(({ body }) => [body.method, body.grant_type].includes(what)).length;
  return {
    server,
    keyring,
    store,
    enabled,
    log,
    browser,
    revoked,
    grants,
    createController,
    count,
  };
}

/** Calls the search tool, and returns the text of the result. */
async function search({ handleToolCall }: ConnectorController): Promise<string> {
  const { content, isError } = await handleToolCall('notes_search', { word: '周一' });
  return `${isError ? 'failed: ' : ''}${Object(content[0]).text}`;
}

const FOUND = '周一：给港口工作室回电话';

test('connects a service in the browser once, and restores the connection at the next start', async (t) => {
  const { store, log, createController, count } = await start(t);
  const first = createController();
  const [one, other] = await Promise.all([first.controller.connect(), first.controller.connect()]);
  assert.ok(one.kind === 'connected' && one === other, log.join('\n'));
  assert.deepEqual(first.statuses, ['connecting', 'connecting', 'connected']);
  assert.deepEqual(first.published, [['notes_search']]);
  assert.equal(await search(first.controller), FOUND);
  const grant = store.read('key');

  const next = createController();
  await next.controller.coldStart();
  assert.deepEqual(
    [next.statuses, next.published],
    [['connected', 'connected'], [['notes_search']]],
  );
  assert.equal(await search(next.controller), FOUND);
  assert.notEqual(store.read('key')?.refreshToken, grant?.refreshToken);
  assert.deepEqual([count('authorization_code'), count('refresh_token')], [1, 1]);
  for (const secret of [grant?.accessToken, grant?.refreshToken]) {
    assert.ok(secret && !log.join('\n').includes(secret));
  }
});

test('learns the address of the metadata from a 401 response, also after a restart', async (t) => {
  const { server, store, log, createController, count } = await start(t);
  const elsewhere = { resourceMetadataUrl: `${server.origin}/not/there` };
  const first = createController(elsewhere).controller;
  assert.equal((await first.connect()).kind, 'connected', log.join('\n'));
  assert.notEqual(first.oauthDiscovery.resourceMetadataUrl, elsewhere.resourceMetadataUrl);

  const next = createController(elsewhere).controller;
  await next.coldStart();
  assert.equal(next.status.kind, 'unavailable');
  const grant = store.read('key');
  assert.ok(grant);
  store.write('key', { ...grant, accessToken: 'of long ago' });
  await next.pollTools();
  assert.deepEqual([next.status.kind, count('refresh_token')], ['connected', 1]);
});

test('refreshes an expired token once for all calls', async (t) => {
  const { server, store, createController, count } = await start(t);
  /** Delays the next response. */
  let delay: Promise<unknown> | undefined;
  const { controller, published } = createController({
    async request(...call) {
      const held = delay;
      delay = undefined;
      const response = await sendHttpRequest(...call);
      await held;
      return response;
    },
  });
  await controller.connect();
  const grant = store.read('key');
  server.play('unauthorized', 2);
  const { promise, resolve } = Promise.withResolvers<void>();
  delay = promise;
  const late = search(controller);
  assert.equal(await search(controller), FOUND);
  resolve();
  assert.equal(await late, FOUND);
  assert.equal(count('refresh_token'), 1);
  assert.notEqual(store.read('key')?.refreshToken, grant?.refreshToken);

  // If the server refuses the new token as well, the connector is only temporarily unavailable.
  server.play('unauthorized');
  assert.equal(await search(controller), 'failed: 暂时不可用，请稍后再试');
  assert.deepEqual([controller.status.kind, published], ['unavailable', [['notes_search']]]);
  server.play('unauthorized', 0);
  await controller.pollTools();
  assert.equal(controller.status.kind, 'connected');
});

test('returns the result of a call from an event stream, even if it never ends', async (t) => {
  const { server, createController } = await start(t);
  const { controller } = createController();
  await controller.connect();
  for (const events of ['events', 'endless-events'] as const) {
    server.play(events, 1);
    assert.equal(await search(controller), FOUND);
  }
});

test('tells the agent why a call was refused, and keeps the connector connected', async (t) => {
  const { createController } = await start(t);
  let calls = 0;
  let refusal: (id: unknown) => readonly [status: number, body: unknown] = () => [200, {}];
  const { origin } = await serveForTest(t, async (request, response) => {
    const { id, method } = Object(await json(request));
    const results: Readonly<Record<string, object>> = {
      initialize: { protocolVersion: '2025-11-25' },
      'tools/list': { tools: [{ name: 'search' }] },
    };
    const result = results[method];
    if (method === 'tools/call') calls += 1;
    const [status, body] = result ? [200, { jsonrpc: '2.0', id, result }] : refusal(id);
    response.writeHead(status, { 'mcp-session-id': 's' }).end(JSON.stringify(body));
  });
  const { controller } = createController({ mcpEndpointUrl: origin });
  await controller.connect();
  const error = { code: -32000, message: 'Ask for less.' };
  for (const status of [400, 403, 429]) {
    calls = 0;
    refusal = (id) => [status, { jsonrpc: '2.0', id, error }];
    assert.equal(await search(controller), 'failed: Ask for less.');
    refusal = () => [status, {}];
    assert.equal(await search(controller), `failed: Upstream answered ${status}`);
    // A 400 can mean an unknown session, so the call is repeated in a new one.
    assert.deepEqual([controller.status.kind, calls], ['connected', status === 400 ? 3 : 2]);
  }
  refusal = () => [504, {}];
  assert.match(await search(controller), /unknown whether it took effect/);
  refusal = () => [503, {}];
  assert.equal(await search(controller), 'failed: 暂时不可用，请稍后再试');
});

test('ends the connection when the refresh token is refused, and says what to do', async (t) => {
  const { server, store, createController } = await start(t);
  const cases = [
    ['grant-refused', 'needs_reconnect', '需重新连接'],
    ['grant-revoked', 'grant_revoked', '授权已被管理员收回，可重新连接'],
  ] as const;
  for (const [scenario, kind, message] of cases) {
    const { controller, published } = createController();
    await controller.connect();
    server.play('unauthorized', 1);
    server.play(scenario, 1);
    assert.equal(await search(controller), `failed: ${message}`);
    assert.deepEqual(controller.status, { kind, message });
    assert.deepEqual([published.at(-1), store.isMissing('key')], [[], true]);
    assert.equal(await search(controller), 'failed: 未连接');
    await controller.pollTools();
    assert.deepEqual([await controller.refreshTools(), controller.status.kind], [true, kind]);
  }
});

test('keeps the grant until a new connect if the server no longer knows the app', async (t) => {
  const { server, store, createController } = await start(t);
  const { controller } = createController();
  await controller.connect();
  const grant = store.read('key');
  server.play('unauthorized', 1);
  server.play('client-unknown', 1);
  assert.equal(await search(controller), 'failed: 需重新连接');
  assert.deepEqual([controller.status.kind, store.read('key')], ['needs_reconnect', grant]);
  assert.equal((await controller.connect()).kind, 'connected');
  assert.notDeepEqual(store.read('key'), grant);
});

test('stores nothing after a connect was cancelled, at any step', async (t) => {
  const { server, store, browser, revoked, createController } = await start(t);
  type Case = readonly [where: string, browse: (url: string) => Promise<unknown>, grants: number];
  const cases: readonly Case[] = [
    ['the user is in the browser', async () => {}, 0],
    [
      'the token is on its way',
      (url) => {
        server.play('token-late', 1);
        return approveSignIn(url);
      },
      1,
    ],
    [
      'the tools are being listed',
      async (url) => {
        server.play('tools-silent', 1);
        await approveSignIn(url);
        await t.waitFor(() => assert.ok(store.read('key')));
      },
      1,
    ],
  ];
  for (const [where, browse, grants] of cases) {
    const { controller } = createController();
    revoked.length = 0;
    const browsed = new Promise((resolve) => {
      browser.use = async (url) => resolve(browse(url));
    });
    const result = controller.connect();
    await browsed;
    const hasNothing = () =>
      assert.deepEqual(
        [controller.status, store.isMissing('key')],
        [{ kind: 'not_connected' }, true],
      );
    await controller.cancelConnect();
    hasNothing();
    await result;
    hasNothing();
    assert.equal(revoked.filter((grant) => grant.endsWith('unused')).length, grants, where);
  }
});

test('keeps the old connection when a reconnect is cancelled', async (t) => {
  const { browser, store, createController } = await start(t);
  const { controller, published } = createController();
  await controller.connect();
  const grant = store.read('key');
  const browsed = new Promise<void>((resolve) => {
    browser.use = async () => resolve();
  });
  const again = controller.connect();
  await browsed;
  assert.equal(await search(controller), FOUND);
  assert.equal(controller.status.kind, 'connecting');
  await controller.cancelConnect();
  assert.equal((await again).kind, 'cancelled');
  assert.deepEqual([controller.status.kind, store.read('key')], ['connected', grant]);
  assert.deepEqual(published, [['notes_search']]);
});

test('requests no grant that cannot be stored, and revokes one that could not be', async (t) => {
  const { server, keyring, store, browser, revoked, createController } = await start(t);
  const { controller, statuses } = createController();
  keyring.locked = true;
  const refusal = {
    kind: 'failed',
    code: 'encryption-unavailable',
    message: '系统密钥链不可用，无法安全保存凭据',
  };
  assert.deepEqual(await controller.connect(), refusal);
  assert.deepEqual([statuses, server.requests.length], [[], 0]);

  keyring.locked = false;
  browser.use = async (url) => {
    keyring.locked = true;
    await approveSignIn(url);
  };
  assert.deepEqual(await controller.connect(), refusal);
  assert.deepEqual([statuses.at(-1), revoked.length], ['not_connected', 1]);

  // Makes the file unreadable. A folder in its place also works for root.
  keyring.locked = false;
  browser.use = async (url) => {
    mkdirSync(store.path);
    await approveSignIn(url);
  };
  await assert.rejects(controller.connect(), { code: 'EISDIR' });
  assert.deepEqual([statuses.at(-1), revoked.length], ['not_connected', 2]);
});

test('restores the connection once the locked keyring is open', async (t) => {
  const { keyring, createController, count } = await start(t);
  await createController().controller.connect();
  keyring.locked = true;
  const { controller, published } = createController();
  await controller.coldStart();
  assert.equal(controller.status.kind, 'unavailable');
  keyring.locked = false;
  await controller.pollTools();
  assert.deepEqual([controller.status.kind, published], ['connected', [['notes_search']]]);
  assert.equal(count('authorization_code'), 1);
});

test('asks for a new sign-in when the stored grant is missing, but not when it is unreadable', async (t) => {
  const { store, createController } = await start(t);
  const { controller, published } = createController();
  await controller.connect();
  const file = readFileSync(store.path);
  writeFileSync(store.path, file.subarray(1));
  assert.equal(await search(controller), 'failed: 暂时不可用，请稍后再试');
  writeFileSync(store.path, file);
  assert.equal(await search(controller), FOUND);
  rmSync(store.path);
  assert.equal(await search(controller), 'failed: 需重新连接');
  assert.deepEqual([controller.status.kind, published.at(-1)], ['needs_reconnect', []]);
});

test('deletes and revokes the grant on disconnect', async (t) => {
  const { server, store, revoked, createController } = await start(t);
  const { controller, published } = createController();
  await controller.connect();
  const grant = store.read('key');
  await controller.disconnect({ awaitServerRevoke: true });
  assert.deepEqual(revoked, [`${grant?.refreshToken} used`]);
  assert.deepEqual([controller.status, controller.tools], [{ kind: 'not_connected' }, []]);
  assert.deepEqual([published.at(-1), store.isMissing('key')], [[], true]);

  const requested = server.requests.length;
  const next = createController();
  await next.controller.coldStart();
  assert.deepEqual([next.statuses, server.requests.length], [['not_connected'], requested]);
});

test('unlocks the keyring to revoke the grant on disconnect', async (t) => {
  const { keyring, store, revoked, createController } = await start(t);
  const { controller } = createController({
    secretStore: {
      isEncryptionAvailable: store.isEncryptionAvailable,
      unlock() {
        keyring.locked = false;
        return true;
      },
    },
  });
  await controller.connect();
  keyring.locked = true;
  await controller.disconnect({ awaitServerRevoke: true });
  assert.deepEqual([revoked.length, store.isMissing('key')], [1, true]);
});

test('uses a server without authorization until it requires one', async (t) => {
  const { server, enabled, store, createController, count } = await start(t, 'clock');
  const first = createController();
  assert.equal((await first.controller.connect()).kind, 'connected');
  // The probe has already opened the session.
  assert.deepEqual([count('initialize'), enabled.isEnabled('key')], [1, true]);

  const { controller, statuses, published } = createController();
  await controller.coldStart();
  assert.deepEqual(published, [['clock_now']]);
  server.play('unauthorized', 2);
  const calls = [controller.handleToolCall('clock_now', {}), controller.pollTools()];
  await Promise.all(calls);
  assert.deepEqual(controller.status, { kind: 'needs_reconnect', message: '需重新连接' });
  assert.deepEqual([published, enabled.ids()], [[['clock_now'], []], []]);
  assert.equal(statuses.filter((kind) => kind === 'needs_reconnect').length, 1);
  assert.equal(store.isMissing('key'), true);
});

test('signs in to a server that requires it only for its tools', async (t) => {
  const { server, browser, createController } = await start(t);
  const results: Readonly<Record<string, object>> = {
    initialize: { protocolVersion: '2025-11-25' },
    'tools/list': { tools: [{ name: 'search' }] },
  };
  let open = ['initialize'];
  const gate = await serveForTest(t, async (request, response) => {
    const body = await buffer(request);
    const { method, id } = parseJsonObject(String(body)) ?? {};
    if (open.includes(String(method)) && !request.headers.authorization) {
      response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[String(method)] }));
      return;
    }
    const { method: verb = '', url = '', headers } = request;
    const forwarded = { method: verb, headers, body: [body], signal: t.signal };
    const upstream = await sendHttpRequest(server.origin + url, forwarded);
    upstream.pipe(response.writeHead(upstream.statusCode ?? 0, upstream.headers));
  });
  const options = {
    mcpEndpointUrl: `${gate.origin}/notes/mcp`,
    resourceMetadataUrl: `${gate.origin}/.well-known/oauth-protected-resource/notes/mcp`,
  };
  const strict = createController(options).controller;
  assert.equal((await strict.connect()).kind, 'connected');
  assert.equal(await search(strict), FOUND);

  // This server requires a sign-in only for tool calls.
  open = Object.keys(results);
  const { controller } = createController({ ...options, storageKey: 'other' });
  assert.equal((await controller.connect()).kind, 'connected');
  assert.equal(await search(controller), 'failed: 需重新连接');
  browser.use = (url) => approveSignIn(url, 'deny');
  assert.equal((await controller.connect()).kind, 'denied');
  browser.use = (url) => approveSignIn(url);
  assert.equal((await controller.connect()).kind, 'connected');
  assert.equal(await search(controller), FOUND);

  const next = createController({ ...options, storageKey: 'other' }).controller;
  server.play('grant-refused', 1);
  await next.coldStart();
  assert.equal((await next.connect()).kind, 'connected');
  assert.equal(await search(next), FOUND);
});

test('publishes the tools only if they have changed, and keeps them while the server fails', async (t) => {
  const { createController } = await start(t);
  const tool = (name: string) => ({ name, inputSchema: { type: 'object' } });
  const list = (...names: string[]) => ({ result: { tools: names.map(tool) } });
  let nextMessage: object = list('a', 'b');
  let sessions = 0;
  const { origin } = await serveForTest(t, async (request, response) => {
    const { id, method } = Object(await json(request));
    if (method === 'initialize') sessions += 1;
    const initialized = { result: { protocolVersion: '2025-11-25' } };
    const message = method === 'initialize' ? initialized : nextMessage;
    response.end(JSON.stringify({ jsonrpc: '2.0', id, ...message }));
  });
  const options = { mcpEndpointUrl: origin, connectorId: 'x', now: () => 5 };
  const { controller, published } = createController(options);
  await controller.connect();

  const cases: readonly (readonly [message: object, publications: number, status: string])[] = [
    [nextMessage, 1, 'connected'],
    [list('b', 'a'), 2, 'connected'],
    [{ method: 'notifications/message' }, 2, 'unavailable'],
    // After a failure, the same tools are published again.
    [list('b', 'a'), 3, 'connected'],
    [{ error: { message: 'busy' } }, 3, 'unavailable'],
    [{ result: null }, 3, 'unavailable'],
    [list('x'.repeat(2 ** 21)), 3, 'unavailable'],
    [{ result: {} }, 4, 'connected'],
  ];
  for (const [reply, publications, status] of cases) {
    nextMessage = reply;
    await Promise.all([controller.pollTools(), controller.pollTools()]);
    assert.deepEqual([published.length, controller.status.kind], [publications, status]);
  }
  assert.deepEqual(published, [['x_a', 'x_b'], ['x_b', 'x_a'], ['x_b', 'x_a'], []]);
  assert.equal(sessions, 1);

  nextMessage = {};
  assert.equal(await controller.refreshTools(), false);
  const unavailable = { kind: 'unavailable', message: '暂时不可用，请稍后再试', since: 5 };
  assert.deepEqual([controller.status, sessions], [unavailable, 2]);
  // A successful call ends the failure, without publishing the tools.
  nextMessage = { result: { content: [] } };
  assert.deepEqual(await controller.handleToolCall('x_a', {}), { content: [], isError: false });
  assert.deepEqual([controller.status.kind, published.length], ['connected', 4]);
  // A stale list changes nothing.
  nextMessage = list('late');
  const late = controller.pollTools();
  controller.retire();
  await late;
  assert.deepEqual([controller.status.kind, published.length], ['not_connected', 4]);
});

test('lists the tools of all pages, however many a server sends', async (t) => {
  const { createController } = await start(t);
  let pages = 5;
  const { origin } = await serveForTest(t, async (request, response) => {
    const { id, method, params } = Object(await json(request));
    const page = Number(params?.cursor ?? 0);
    const tools = Array.from({ length: 10 }, (_, index) => ({ name: `${page}-${index}` }));
    const list = { tools, ...(page < pages - 1 && { nextCursor: `${page + 1}` }) };
    const result = method === 'tools/list' ? list : { protocolVersion: '2025-11-25' };
    response.end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  });
  const { controller } = createController({ mcpEndpointUrl: origin });
  await controller.connect();
  assert.equal(controller.tools.length, 50);
  pages = Number.POSITIVE_INFINITY;
  await controller.refreshTools();
  assert.equal(controller.tools.length, 1000);
});

test('asks for a failed page of the tools once more, and then keeps what it had', async (t) => {
  const { createController } = await start(t);
  let lists = 0;
  /** Returns the page after a cursor, or the status of an error response. */
  let respond: (cursor: string | undefined) => object | number = () => 500;
  const { origin } = await serveForTest(t, async (request, response) => {
    const { id, method, params } = Object(await json(request));
    if (method === 'tools/list') lists += 1;
    const result =
      method === 'tools/list' ? respond(params.cursor) : { protocolVersion: '2025-11-25' };
    if (typeof result === 'number') response.writeHead(result).end();
    else response.end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  });
  const { controller } = createController({ connectorId: 'shop', mcpEndpointUrl: origin });
  const pages: Readonly<Record<string, object>> = {
    first: { tools: [{ name: 'search' }], nextCursor: 'second' },
    second: { tools: [{ name: 'buy' }], nextCursor: 'third' },
    third: { tools: [{ name: 'pay' }], nextCursor: 'second' },
  };
  for (const [behavior, changes, failures, tools, requests] of [
    ['fails while there are no tools yet', { third: 500 }, 2, 'search,buy', 4],
    ['fails once', { third: 500 }, 1, 'search,buy,pay', 4],
    ['sends a cursor twice', {}, 0, 'search,buy,pay', 3],
    ['fails later', { second: 429 }, 2, 'search,buy,pay', 3],
    ['refuses a page', { third: 403 }, 2, 'search,buy,pay', 4],
    ['ignores the cursor', { second: { ...pages.first } }, 1, 'search', 2],
  ] as const) {
    lists = 0;
    let left: number = failures;
    const changed: Readonly<Record<string, object | number>> = changes;
    respond = (cursor = 'first') => {
      if (cursor in changed && left > 0) {
        left -= 1;
        return changed[cursor] ?? 404;
      }
      return pages[cursor] ?? 404;
    };
    if (controller.status.kind === 'not_connected') await controller.connect();
    else await controller.pollTools();
    const names = controller.tools.map(({ name }) => name.replace('shop_', '')).join();
    assert.deepEqual(
      [names, controller.status.kind, lists],
      [tools, 'connected', requests],
      behavior,
    );
  }
});

test('connects a service of the workspace according to the result of the token exchange', async (t) => {
  const { server, log, createController, count } = await start(t, 'handbook');
  const [person] = TEST_USERS;
  assert.ok(person);
  const accessToken = issueAccessToken(person, 60, `${server.origin}/handbook/mcp`);
  const granted: ManagedTokenOutcome = { kind: 'ok', accessToken };
  const refused = { kind: 'not_granted', code: 'scope_not_granted', everExchanged: false } as const;
  let outcome: ManagedTokenOutcome = refused;
  const requested: unknown[] = [];
  let disconnected = false;
  const managedAccess = {
    tokens: {
      token: async (_: OAuthDiscovery, minimumValidityMs?: number) => {
        requested.push(minimumValidityMs);
        return outcome;
      },
      renew: async () => {
        requested.push('renew');
        return outcome;
      },
      clear: () => requested.push('clear'),
    },
    pollIntervalMs: 240_000,
    userDisconnected: () => disconnected,
  };
  const { controller, published } = createController({ managedAccess });

  await controller.coldStart();
  await controller.retryAccess();
  assert.deepEqual([controller.status, published], [{ kind: 'not_granted' }, []]);
  assert.equal(log.filter((line) => line.startsWith('exchange: 未开放')).length, 1);

  outcome = granted;
  await controller.retryAccess();
  assert.deepEqual([controller.status.kind, published], ['connected', [['handbook_look_up']]]);
  requested.length = 0;
  await controller.pollTools();
  assert.deepEqual(requested, [240_000]);
  const lists = count('tools/list');
  assert.equal(await controller.renewTokenAndRelist(), true);
  assert.deepEqual([requested.slice(1), count('tools/list') - lists], [['renew', undefined], 1]);

  const cases: readonly (readonly [ManagedTokenOutcome, ConnectorStatus['kind'], string])[] = [
    [{ kind: 'unavailable', code: 'no_session', message: '' }, 'unavailable', 'unavailable'],
    [{ ...refused, everExchanged: true }, 'grant_revoked', 'grant_revoked'],
    [{ kind: 'failed', code: 'insecure_endpoint', message: '' }, 'not_connected', 'connect_failed'],
  ];
  for (const [refusal, status, code] of cases) {
    outcome = granted;
    assert.equal((await controller.connect()).kind, 'connected');
    outcome = refusal;
    await controller.pollTools();
    assert.equal(controller.status.kind, status);
    assert.equal(controller.tools.length, status === 'unavailable' ? 1 : 0);
    const result = await controller.connect();
    assert.equal(result.kind === 'failed' && result.code, code);
  }

  outcome = granted;
  await controller.connect();
  await controller.disconnect();
  disconnected = true;
  assert.equal(requested.at(-1), 'clear');
  await controller.coldStart();
  await controller.retryAccess();
  assert.deepEqual(
    [requested.at(-1), controller.status, published.at(-1)],
    ['clear', { kind: 'not_connected' }, []],
  );
});
