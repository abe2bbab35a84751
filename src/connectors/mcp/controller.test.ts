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
 * A service, and the app's side of it. Each `createController` is as after a restart, or
 * a new list.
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

  /** How often something was asked for: an MCP method, or a kind of grant. */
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

/** The text of a call's result. */
async function search({ handleToolCall }: ConnectorController): Promise<string> {
  const { content, isError } = await handleToolCall('notes_search', { word: '周一' });
  return `${isError ? 'failed: ' : ''}${Object(content[0]).text}`;
}

const FOUND = '周一：给港口工作室回电话';

test('a service is connected once in the browser, and comes back by itself at the next start', async (t) => {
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

test('where a server keeps its metadata is learnt from its 401, also after a restart', async (t) => {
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

test('a token that has run out is renewed once for all calls, and nobody notices', async (t) => {
  const { server, store, createController, count } = await start(t);
  /** Holds the next answer back. */
  let delay: Promise<unknown> | undefined;
  const { controller, published } = createController({
    async request(...call) {
      const held = delay;
      delay = undefined;
      const answer = await sendHttpRequest(...call);
      await held;
      return answer;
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

  // A server that refuses the new token as well is out of order, and is asked again later.
  server.play('unauthorized');
  assert.equal(await search(controller), 'failed: 暂时不可用，请稍后再试');
  assert.deepEqual([controller.status.kind, published], ['unavailable', [['notes_search']]]);
  server.play('unauthorized', 0);
  await controller.pollTools();
  assert.equal(controller.status.kind, 'connected');
});

test('a result in events is there for the agent, also when their stream never ends', async (t) => {
  const { server, createController } = await start(t);
  const { controller } = createController();
  await controller.connect();
  for (const events of ['events', 'endless-events'] as const) {
    server.play(events, 1);
    assert.equal(await search(controller), FOUND);
  }
});

test('a call that its server refuses says so to the agent, and nothing of the server', async (t) => {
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
    // Only a session that is forgotten is told so.
    assert.deepEqual([controller.status.kind, calls], ['connected', status === 400 ? 3 : 2]);
  }
  refusal = () => [504, {}];
  assert.match(await search(controller), /may have taken effect/);
  refusal = () => [503, {}];
  assert.equal(await search(controller), 'failed: 暂时不可用，请稍后再试');
});

test('a refused renewal ends the connection, and says what to do', async (t) => {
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

test('a server that has forgotten the app is connected anew, and the grant is kept until then', async (t) => {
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

test('a connect that is cancelled leaves nothing behind, however far it got', async (t) => {
  const { server, store, browser, revoked, createController } = await start(t);
  type Case = readonly [where: string, browse: (url: string) => Promise<unknown>, grants: number];
  const cases: readonly Case[] = [
    ['the person is in the browser', async () => {}, 0],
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

test('whoever connects again and thinks better of it has lost nothing', async (t) => {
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

test('nothing is asked for that could not be stored, and a grant that cannot be is given back', async (t) => {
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

  // The file is out of reach: root reads every file, but no folder.
  keyring.locked = false;
  browser.use = async (url) => {
    mkdirSync(store.path);
    await approveSignIn(url);
  };
  await assert.rejects(controller.connect(), { code: 'EISDIR' });
  assert.deepEqual([statuses.at(-1), revoked.length], ['not_connected', 2]);
});

test('a grant behind a locked keyring is waited for', async (t) => {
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

test('a grant that somebody has removed is told as one to be given again', async (t) => {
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

test('a disconnect forgets the grant and has it revoked, and the next start knows of nothing', async (t) => {
  const { server, store, revoked, createController } = await start(t);
  const { controller, published } = createController();
  await controller.connect();
  const grant = store.read('key');
  await controller.disconnect({ awaitServerRevoke: true });
  assert.deepEqual(revoked, [`${grant?.refreshToken} used`]);
  assert.deepEqual([controller.status, controller.tools], [{ kind: 'not_connected' }, []]);
  assert.deepEqual([published.at(-1), store.isMissing('key')], [[], true]);

  const asked = server.requests.length;
  const next = createController();
  await next.controller.coldStart();
  assert.deepEqual([next.statuses, server.requests.length], [['not_connected'], asked]);
});

test('a grant behind a locked keyring is given back once the person has unlocked that', async (t) => {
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

test('a server that asks nobody for authorization is used without, until it does', async (t) => {
  const { server, enabled, store, createController, count } = await start(t, 'clock');
  const first = createController();
  assert.equal((await first.controller.connect()).kind, 'connected');
  // The first answer has opened the session.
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

test('a server that greets everybody, and asks later who it is, gets its sign-in', async (t) => {
  const { server, browser, createController } = await start(t);
  const results: Readonly<Record<string, object>> = {
    initialize: { protocolVersion: '2025-11-25' },
    'tools/list': { tools: [{ name: 'search' }] },
  };
  let open = ['initialize'];
  const door = await serveForTest(t, async (request, response) => {
    const body = await buffer(request);
    const { method, id } = parseJsonObject(String(body)) ?? {};
    if (open.includes(String(method)) && !request.headers.authorization) {
      response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[String(method)] }));
      return;
    }
    const { method: verb = '', url = '', headers } = request;
    const forwarded = { method: verb, headers, body: [body], signal: t.signal };
    const answer = await sendHttpRequest(server.origin + url, forwarded);
    answer.pipe(response.writeHead(answer.statusCode ?? 0, answer.headers));
  });
  const options = {
    mcpEndpointUrl: `${door.origin}/notes/mcp`,
    resourceMetadataUrl: `${door.origin}/.well-known/oauth-protected-resource/notes/mcp`,
  };
  const asking = createController(options).controller;
  assert.equal((await asking.connect()).kind, 'connected');
  assert.equal(await search(asking), FOUND);

  // This one asks only whoever calls a tool.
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

test('only a changed list of tools is published, and only a server that has none empties it', async (t) => {
  const { createController } = await start(t);
  const tool = (name: string) => ({ name, inputSchema: { type: 'object' } });
  const list = (...names: string[]) => ({ result: { tools: names.map(tool) } });
  let answer: object = list('a', 'b');
  let sessions = 0;
  const { origin } = await serveForTest(t, async (request, response) => {
    const { id, method } = Object(await json(request));
    if (method === 'initialize') sessions += 1;
    const initialized = { result: { protocolVersion: '2025-11-25' } };
    const message = method === 'initialize' ? initialized : answer;
    response.end(JSON.stringify({ jsonrpc: '2.0', id, ...message }));
  });
  const options = { mcpEndpointUrl: origin, connectorId: 'x', now: () => 5 };
  const { controller, published } = createController(options);
  await controller.connect();

  const cases: readonly (readonly [answer: object, publications: number, status: string])[] = [
    [answer, 1, 'connected'],
    [list('b', 'a'), 2, 'connected'],
    [{ method: 'notifications/message' }, 2, 'unavailable'],
    // The bridge may have been told of a failure meanwhile.
    [list('b', 'a'), 3, 'connected'],
    [{ error: { message: 'busy' } }, 3, 'unavailable'],
    [{ result: null }, 3, 'unavailable'],
    [list('x'.repeat(2 ** 21)), 3, 'unavailable'],
    [{ result: {} }, 4, 'connected'],
  ];
  for (const [reply, publications, status] of cases) {
    answer = reply;
    await Promise.all([controller.pollTools(), controller.pollTools()]);
    assert.deepEqual([published.length, controller.status.kind], [publications, status]);
  }
  assert.deepEqual(published, [['x_a', 'x_b'], ['x_b', 'x_a'], ['x_b', 'x_a'], []]);
  assert.equal(sessions, 1);

  answer = {};
  assert.equal(await controller.refreshTools(), false);
  const unavailable = { kind: 'unavailable', message: '暂时不可用，请稍后再试', since: 5 };
  assert.deepEqual([controller.status, sessions], [unavailable, 2]);
  // A call that succeeds is as good, and tells nothing of the tools.
  answer = { result: { content: [] } };
  assert.deepEqual(await controller.handleToolCall('x_a', {}), { content: [], isError: false });
  assert.deepEqual([controller.status.kind, published.length], ['connected', 4]);
  // Overtaken, a list changes nothing.
  answer = list('late');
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

test("a service of the workspace's own follows what the exchange of the sign-in says", async (t) => {
  const { server, log, createController, count } = await start(t, 'handbook');
  const [person] = TEST_USERS;
  assert.ok(person);
  const accessToken = issueAccessToken(person, 60, `${server.origin}/handbook/mcp`);
  const granted: ManagedTokenOutcome = { kind: 'ok', accessToken };
  const refused = { kind: 'not_granted', code: 'scope_not_granted', everExchanged: false } as const;
  let outcome: ManagedTokenOutcome = refused;
  const asked: unknown[] = [];
  let disconnected = false;
  const managedAccess = {
    tokens: {
      token: async (_: OAuthDiscovery, minimumValidityMs?: number) => {
        asked.push(minimumValidityMs);
        return outcome;
      },
      renew: async () => {
        asked.push('renew');
        return outcome;
      },
      clear: () => asked.push('clear'),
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
  asked.length = 0;
  await controller.pollTools();
  assert.deepEqual(asked, [240_000]);
  const lists = count('tools/list');
  assert.equal(await controller.renewTokenAndRelist(), true);
  assert.deepEqual([asked.slice(1), count('tools/list') - lists], [['renew', undefined], 1]);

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
  assert.equal(asked.at(-1), 'clear');
  await controller.coldStart();
  await controller.retryAccess();
  assert.deepEqual(
    [asked.at(-1), controller.status, published.at(-1)],
    ['clear', { kind: 'not_connected' }, []],
  );
});
