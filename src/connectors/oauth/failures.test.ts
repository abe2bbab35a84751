import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { serveForTest } from '../../../peers/common/listen.ts';
import type { ConnectorCredentials } from '../credentials.ts';
import { createConnectorOAuthClient } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';

type Document = Readonly<Record<string, unknown>>;
interface Reply {
  readonly status?: number;
  readonly location?: string;
  readonly body?: unknown;
}

const PRM = '/.well-known/oauth-protected-resource/team/mcp';
const METADATA = '/tenant/.well-known/oauth-authorization-server';
const ELSEWHERE = 'https://elsewhere.example';
/** Sent by something in between, such as a company's web filter. */
const WEB_PAGE = '<!doctype html><title>Blocked</title>';
const TOKENS = { access_token: 'access', refresh_token: 'refresh', expires_in: 60 };

/**
 * Starts a service that is also its authorization server, and a client. `reply` and `change` set
 * the responses. The browser returns at once with the parameters in `callback`.
 */
async function start(t: TestContext) {
  const replies = new Map<string, Reply>();
  const requests: string[] = [];
  const { origin } = await serveForTest(t, async (request, response) => {
    const path = request.url ?? '';
    requests.push(path);
    request.resume();
    const { status = 200, location, body } = replies.get(path) ?? { status: 404 };
    response.writeHead(status, location ? { location } : {});
    response.end(body === WEB_PAGE ? body : JSON.stringify(body));
  });
  const metadata = {
    issuer: `${origin}/tenant`,
    authorization_endpoint: `${origin}/authorize?tenant=1&state=old`,
    token_endpoint: `${origin}/token`,
    registration_endpoint: `${origin}/register`,
    revocation_endpoint: `${origin}/revoke`,
    code_challenge_methods_supported: ['S256'],
    scopes_supported: ['read', 'offline_access', 'read'],
  };
  const documents: Readonly<Record<string, Document>> = {
    [PRM]: { resource: `${origin}/team/`, authorization_servers: [7, `${origin}/tenant/`] },
    [METADATA]: metadata,
    [METADATA.replace('tenant', 'own')]: { ...metadata, issuer: `${origin}/own` },
    '/register': { client_id: 'client' },
    '/token': TOKENS,
    '/revoke': {},
  };
  const reset = () => {
    for (const [path, body] of Object.entries(documents)) replies.set(path, { body });
    requests.length = 0;
  };
  reset();

  const browser = { callback: 'code=c', opened: [] as URL[] };
  const log: string[] = [];
  const client = createConnectorOAuthClient({
    onUnopened() {},
    onAuthorized() {},
    identity: {
      environmentAuthorizationServer: { issuer: `${origin}/own`, clientId: 'desktop' },
      clientIdMetadataDocumentUrl: 'https://download.example/client.json',
    },
    log: (line) => log.push(line),
    async openExternal(url) {
      const requested = new URL(url);
      browser.opened.push(requested);
      if (!browser.callback) return;
      const { redirect_uri, state } = Object.fromEntries(requested.searchParams);
      await fetch(`${redirect_uri}?state=${state}&${browser.callback}`);
    },
  });
  const discovery: OAuthDiscovery = {
    resource: `${origin}/team/mcp`,
    resourceMetadataUrl: `${origin}${PRM}`,
  };
  const connect = (storageKey = 'key', changes: Partial<OAuthDiscovery> = {}) =>
    client.connect({
      storageKey,
      discovery: { ...discovery, ...changes },
      clientName: 'Orvane',
    });
  return {
    origin,
    client,
    browser,
    discovery,
    requests,
    log,
    connect,
    reset,
    /** Replaces a response. */
    reply: (path: string, reply: Reply) => replies.set(path, reply),
    /** Changes members of a JSON document. */
    change: (path: string, changes: Document) =>
      replies.set(path, { body: { ...documents[path], ...changes } }),
  };
}

/** Returns a result's kind and code. */
function short(result: { readonly kind: string; readonly code?: string }): string {
  return result.code ? `${result.kind} ${result.code}` : result.kind;
}

test('opens the sign-in page only if the metadata is complete and secure', async (t) => {
  const { origin, browser, discovery, requests, connect, reset, reply, change } = await start(t);
  const cases: readonly (readonly [expected: string, spoil: () => unknown])[] = [
    ['failed discovery_failed', () => change(PRM, { resource: '' })],
    ['failed resource_mismatch', () => change(PRM, { resource: `${origin}/tea` })],
    ['failed discovery_failed', () => change(PRM, { authorization_servers: `${origin}/tenant` })],
    [
      'failed insecure_endpoint',
      () => change(PRM, { authorization_servers: ['http://10.0.0.5/'] }),
    ],
    ['unavailable discovery_failed', () => reply(METADATA, { status: 503 })],
    ['failed discovery_failed', () => reply(METADATA, { status: 404 })],
    ['failed discovery_failed', () => reply(METADATA, { body: [] })],
    ['failed discovery_failed', () => reply(METADATA, { status: 302, location: ELSEWHERE })],
    ['failed discovery_failed', () => change(METADATA, { issuer: ELSEWHERE })],
    // All scopes become part of the URL that the browser opens.
    [
      'unavailable discovery_failed',
      () => change(METADATA, { scopes_supported: ['x'.repeat(2 ** 20)] }),
    ],
    ['failed insecure_endpoint', () => change(METADATA, { token_endpoint: 'http://10.0.0.5/' })],
    [
      'failed pkce_unsupported',
      () => change(METADATA, { code_challenge_methods_supported: 'S256' }),
    ],
    [
      'failed unsupported_client_registration',
      () =>
        change(METADATA, {
          registration_endpoint: '',
          client_id_metadata_document_supported: 'true',
        }),
    ],
    ['failed registration_failed', () => change('/register', { client_id: 7 })],
    [
      'failed registration_failed',
      () => reply('/register', { status: 307, location: `${origin}/token` }),
    ],
    [
      'failed managed_access_only',
      () => change(PRM, { authorization_servers: [`${origin}/own/`] }),
    ],
  ];
  for (const [expected, spoil] of cases) {
    reset();
    spoil();
    assert.equal(short(await connect()), expected, String(spoil));
  }
  assert.equal(browser.opened.length, 0);

  reset();
  const stranger = await connect('key', { resourceMetadataUrl: `${ELSEWHERE}/${PRM}` });
  assert.equal(short(stranger), 'failed resource_metadata_cross_origin');
  const unlisted = await connect('key', { preferredAuthorizationServer: `${origin}/other` });
  assert.equal(short(unlisted), 'failed discovery_failed');
  assert.deepEqual(requests, [new URL(discovery.resourceMetadataUrl).pathname]);

  assert.equal(short(await connect()), 'connected');
  const { searchParams } = browser.opened[0] ?? new URL(ELSEWHERE);
  const { state, redirect_uri, code_challenge, ...requested } = Object.fromEntries(searchParams);
  assert.notEqual(state, 'old');
  assert.deepEqual(requested, {
    tenant: '1',
    response_type: 'code',
    client_id: 'client',
    scope: 'read offline_access',
    code_challenge_method: 'S256',
    resource: `${origin}/team/`,
    prompt: 'consent',
  });

  reset();
  change(METADATA, { client_id_metadata_document_supported: true });
  assert.equal(short(await connect()), 'connected');
  const clientId = browser.opened[1]?.searchParams.get('client_id');
  assert.equal(clientId, 'https://download.example/client.json');
  assert.ok(!requests.includes('/register'));
});

test('maps the responses of the browser and the token endpoint to results', async (t) => {
  const { origin, browser, requests, log, connect, reset, reply, change } = await start(t);
  const callbacks = {
    [`code=c&iss=${origin}/tenant`]: 'connected',
    [`code=c&iss=${origin}/tenant/`]: 'failed issuer_mismatch',
    'error=access_denied&iss=other': 'failed issuer_mismatch',
    'error=access_denied': 'denied',
    'error=access_denied&orvane_error=scope_not_granted': 'scope_not_granted',
    'error=access_denied&orvane_error=other': 'failed other',
    'error=server_error': 'unavailable server_error',
    'error=odd': 'failed odd',
  };
  for (const [callback, expected] of Object.entries(callbacks)) {
    reset();
    browser.callback = callback;
    assert.equal(short(await connect()), expected, callback);
    assert.equal(requests.includes('/token'), expected === 'connected');
  }
  browser.callback = 'error=odd&error_description=token%3Dhunter2%0A[desktop]+a+line';
  const odd = await connect();
  assert.deepEqual(odd, {
    kind: 'failed',
    code: 'odd',
    message: 'token=[REDACTED] [desktop] a line',
  });
  browser.callback = 'code=c';
  change(METADATA, { authorization_response_iss_parameter_supported: true });
  assert.equal(short(await connect()), 'failed issuer_mismatch');
  reset();

  const responses: readonly (readonly [expected: string, reply: Reply])[] = [
    ['failed invalid_grant', { status: 400, body: { error: 'invalid_grant' } }],
    ['failed token_exchange_failed', { status: 401, body: { error: 'invalid_grant' } }],
    [
      'scope_not_granted',
      {
        status: 400,
        body: { error: { code: 'invalid_grant', orvane_error: 'scope_not_granted' } },
      },
    ],
    ['unavailable token_exchange_failed', { status: 503 }],
    ['failed token_exchange_failed', { status: 307, location: `${origin}/revoke` }],
    ['failed token_exchange_failed', { body: { ...TOKENS, expires_in: '60' } }],
    ['failed missing_refresh_token', { body: { ...TOKENS, refresh_token: '' } }],
  ];
  for (const [expected, response] of responses) {
    reply('/token', response);
    assert.equal(short(await connect()), expected, JSON.stringify(response));
  }
  assert.ok(!requests.includes('/revoke'));
  assert.ok(!log.some((line) => line.includes('\n')));

  // An unsafe number would make the stored grant unreadable.
  reply('/token', { body: { ...TOKENS, expires_in: 1e308, scope: 'read  write' } });
  const connected = await connect();
  assert.deepEqual(connected.kind === 'connected' && connected.credentials, {
    clientId: 'client',
    accessToken: 'access',
    refreshToken: 'refresh',
    accessTokenExpiresAt: Number.MAX_SAFE_INTEGER,
    revocation: { issuer: `${origin}/tenant`, revocationEndpoint: `${origin}/revoke` },
    grantedScopes: ['read', 'write'],
  });
});

test('retries with fewer scopes when the server refuses one', async (t) => {
  const { origin, browser, requests, connect, reset, change } = await start(t);
  const cases: readonly (readonly [needed: unknown, requested: readonly string[]])[] = [
    [undefined, ['read offline_access', '']],
    [
      ['notes', 'notes'],
      ['read offline_access', 'notes offline_access', ''],
    ],
    [['read'], ['read offline_access', '']],
  ];
  for (const [scopes_supported, requested] of cases) {
    for (const last of ['code=c', 'error=invalid_scope']) {
      reset();
      change(PRM, { scopes_supported });
      browser.callback = '';
      const connecting = connect();
      await t.waitFor(() => assert.ok(browser.opened.length > 0));
      let page = browser.opened.pop() ?? new URL(origin);
      const { scope: _, ...before } = Object.fromEntries(page.searchParams);
      for (const [round, expected] of requested.entries()) {
        const { scope = '', ...others } = Object.fromEntries(page.searchParams);
        assert.deepEqual([scope, others], [expected, before]);
        const callback = round < requested.length - 1 ? 'error=invalid_scope' : last;
        await fetch(`${before.redirect_uri}?state=${before.state}&${callback}`);
        page = new URL(requests.findLast((path) => path.startsWith('/authorize')) ?? '', origin);
      }
      const expected = last === 'code=c' ? 'connected' : 'failed invalid_scope';
      assert.equal(short(await connecting), expected);
    }
  }
});

test('returns why a refresh was refused, and sends a refresh token only to its issuer', async (t) => {
  const { origin, client, discovery, requests, reset, reply, change } = await start(t);
  const credentials: ConnectorCredentials = {
    clientId: 'client',
    accessToken: 'access',
    refreshToken: 'refresh',
    accessTokenExpiresAt: 0,
    revocation: { issuer: `${origin}/tenant`, revocationEndpoint: null },
  };
  const refused = (orvane_error?: string) => ({
    status: 400,
    body: { error: 'invalid_grant', orvane_error },
  });
  const responses: readonly (readonly [expected: string, reply: Reply])[] = [
    ['invalid_grant', refused()],
    ['grant_revoked', refused('grant_revoked')],
    ['scope_not_granted', refused('scope_not_granted')],
    ['client_refused', { status: 401, body: { error: 'invalid_client' } }],
    ['client_refused', { status: 400, body: { error: 'unauthorized_client' } }],
    ['client_refused', { ...refused(), status: 401 }],
    ['unavailable', { status: 503, body: { error: 'invalid_client' } }],
    ['unavailable', { status: 400, body: { error: 'invalid_request' } }],
    ['unavailable', { body: { ...TOKENS, refresh_token: undefined } }],
    ['refreshed', { body: TOKENS }],
  ];
  for (const [expected, response] of responses) {
    reply('/token', response);
    const { kind } = await client.refresh(credentials, discovery);
    assert.equal(kind, expected, JSON.stringify(response));
  }

  const moved = { ...credentials, revocation: { issuer: ELSEWHERE, revocationEndpoint: null } };
  reset();
  assert.equal((await client.refresh(moved, discovery)).kind, 'unavailable');
  assert.ok(!requests.includes('/token'));
  // An issuer with another path on the same origin.
  const renamed = { issuer: `${origin}/old`, revocationEndpoint: null };
  const same = { ...credentials, revocation: renamed };
  assert.equal((await client.refresh(same, discovery)).kind, 'refreshed');
  reset();
  // The service returns metadata of an identity provider, but with another token endpoint.
  change(METADATA, { issuer: ELSEWHERE, token_endpoint: `${ELSEWHERE}.invalid/token` });
  assert.equal((await client.refresh(moved, discovery)).kind, 'unavailable');
});

test('accepts a revocation endpoint only if the server of the tokens vouches for it', async (t) => {
  const { origin, connect, change } = await start(t);
  // Another origin for the same server, which the app takes for a different one.
  const honest = origin.replace('127.0.0.1', 'localhost');
  const endpoints = { token_endpoint: `${honest}/token`, revocation_endpoint: `${origin}/revoke` };
  for (const [changes, revocationEndpoint] of [
    [{ ...endpoints, issuer: honest }, null],
    [{ ...endpoints, issuer: undefined }, null],
    [endpoints, null],
    [{ issuer: undefined }, `${origin}/revoke`],
    [{ revocation_endpoint: `${honest}/revoke` }, `${honest}/revoke`],
  ] as const) {
    change(METADATA, changes);
    const result = await connect();
    const credentials = result.kind === 'connected' ? result.credentials : undefined;
    assert.equal(credentials?.revocation?.revocationEndpoint, revocationEndpoint);
  }
});

test('sends a refresh token only to the server that has issued it, even if the issuer is another', async (t) => {
  const { origin, client, discovery, requests, connect, change } = await start(t);
  const honest = origin.replace('127.0.0.1', 'localhost');
  change(METADATA, { token_endpoint: `${honest}/token` });
  const result = await connect();
  assert.ok(result.kind === 'connected');
  const refresh = async () => (await client.refresh(result.credentials, discovery)).kind;
  assert.equal(await refresh(), 'refreshed');
  requests.length = 0;
  change(METADATA, {});
  assert.equal(await refresh(), 'client_refused');
  assert.ok(!requests.includes('/token'));
});

test('revokes a grant at its issuer, and returns whether a retry can help', async (t) => {
  const { origin, client, discovery, requests, log, reset, reply } = await start(t);
  const revoke = (revocationEndpoint?: string | null) =>
    client.revoke(
      {
        clientId: 'client',
        refreshToken: 'refresh',
        revocation:
          revocationEndpoint === undefined
            ? undefined
            : { issuer: 'i\n[auth] forged', revocationEndpoint },
      },
      discovery,
    );
  assert.equal(short(await revoke(null)), 'unsupported');
  assert.equal(short(await revoke('http://10.0.0.5/revoke')), 'refused insecure_endpoint');
  assert.deepEqual(requests, []);
  const responses: readonly (readonly [expected: string, reply: Reply])[] = [
    ['revoked', { status: 204 }],
    ['unavailable slow_down', { status: 429, body: { error: 'slow_down' } }],
    ['unavailable http_503', { status: 503 }],
    ['refused http_403', { status: 403 }],
    ['refused http_403', { status: 403, body: WEB_PAGE }],
    ['refused http_307', { status: 307, location: `${origin}/token` }],
  ];
  for (const [expected, response] of responses) {
    reply('/revoke', response);
    assert.equal(short(await revoke(`${origin}/revoke`)), expected);
  }
  assert.ok(requests.every((path) => path === '/revoke'));
  assert.ok(log.every((line) => !line.includes('\n')));
  reset();
  assert.equal(short(await revoke()), 'revoked');
  reply(PRM, { status: 500 });
  assert.equal(short(await revoke()), 'unavailable discovery_failed');
  reply(PRM, { status: 404 });
  assert.equal(short(await revoke()), 'refused discovery_failed');
});

test("sends the sign-in token only to the environment's auth server", async (t) => {
  const { origin, client, discovery, requests, log, reply, change } = await start(t);
  const exchange = () => client.exchangeLoginToken(discovery, 'sign-in');
  assert.equal(short(await exchange()), 'failed not_environment_authorization_server');
  assert.ok(!requests.includes('/token'));

  change(PRM, { authorization_servers: [`${origin}/own/`] });
  const refused = (body: Document, status = 400): Reply => ({ status, body });
  const responses: readonly (readonly [expected: string, reply: Reply])[] = [
    ['exchanged', { body: TOKENS }],
    ['subject_token_invalid', refused({ orvane_error: 'subject_token_invalid' })],
    ['not_granted scope_not_granted', refused({ orvane_error: 'scope_not_granted' }, 403)],
    ['not_granted invalid_target', refused({ error: 'invalid_target' })],
    ['unavailable invalid_grant', refused({ error: 'invalid_grant' })],
    ['unavailable unavailable', { status: 503 }],
    ['unavailable token_exchange_failed', { status: 403 }],
  ];
  for (const [expected, response] of responses) {
    reply('/token', response);
    assert.equal(short(await exchange()), expected);
  }
  for (const status of [200, 403]) {
    reply(METADATA.replace('tenant', 'own'), { status, body: WEB_PAGE });
    assert.equal(short(await exchange()), 'unavailable discovery_failed');
  }
  assert.ok(!log.join('\n').includes('sign-in'));
});

test('runs one sign-in per connector, which can be shown again and cancelled', async (t) => {
  const { client, browser, requests, connect } = await start(t);
  browser.callback = '';
  const waitForPages = async (count: number) => {
    while (browser.opened.length < count) await new Promise(setImmediate);
  };
  const first = connect('one');
  await waitForPages(1);
  const again = connect('one');
  // The same service with another storage key.
  const other = connect('two');
  await waitForPages(3);
  assert.equal(browser.opened[1]?.href, browser.opened[0]?.href);
  assert.notEqual(browser.opened[2]?.href, browser.opened[0]?.href);

  await client.cancelConnect('one');
  await assert.rejects(fetch(browser.opened[0]?.searchParams.get('redirect_uri') ?? ''));
  assert.deepEqual(await Promise.all([first, again]), [
    { kind: 'cancelled' },
    { kind: 'cancelled' },
  ]);

  const early = connect('one');
  await client.cancelConnect();
  assert.deepEqual(await Promise.all([early, other]), [
    { kind: 'cancelled' },
    { kind: 'cancelled' },
  ]);
  assert.equal(browser.opened.length, 3);
  assert.ok(!requests.includes('/token'));
});
