import assert from 'node:assert/strict';
import { createServer, type RequestListener } from 'node:http';
import { type TestContext, test } from 'node:test';
import Provider from 'oidc-provider';
import { listen, serveForTest } from '../../../peers/common/listen.ts';
import { approveSignIn } from '../../../peers/mcp-server/approve-sign-in.ts';
import { startMcpServer } from '../../../peers/mcp-server/main.ts';
import {
  type ConnectorOAuthClient,
  type ConnectorOAuthClientOptions,
  createConnectorOAuthClient,
} from './client.ts';
import { defaultDiscovery } from './discovery.ts';
import { offerSignInLink } from './sign-in-link.ts';

/** Creates a client whose browser runs `useBrowser`. `opened` lists the opened pages. */
function start(
  useBrowser: (url: string) => unknown,
  options?: Partial<ConnectorOAuthClientOptions>,
) {
  const log: string[] = [];
  const opened: string[] = [];
  const client = createConnectorOAuthClient({
    onUnopened() {},
    onAuthorized() {},
    identity: {},
    log: (line) => log.push(line),
    openExternal: async (url) => {
      opened.push(url);
      await useBrowser(url);
    },
    ...options,
  });
  /** Returns the log without request traces. */
  const lines = () => log.filter((line) => !line.startsWith('{'));
  return { client, opened, log, lines };
}

function connect(client: ConnectorOAuthClient, resource: string, storageKey = 'key') {
  return client.connect({
    storageKey,
    discovery: defaultDiscovery(resource),
    clientName: 'Orvane',
  });
}

/** Follows the pages of an authorization, agrees on each, and returns the last one. */
async function agree(url: string): Promise<string> {
  const cookies = new Map<string, string>();
  let address = url;
  let form: URLSearchParams | undefined;
  for (;;) {
    const response = await fetch(address, {
      redirect: 'manual',
      method: form ? 'POST' : 'GET',
      headers: { cookie: [...cookies].map((pair) => pair.join('=')).join('; ') },
      ...(form && { body: form }),
    });
    for (const cookie of response.headers.getSetCookie()) {
      const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(cookie) ?? [];
      cookies.set(name, value);
    }
    const location = response.headers.get('location');
    const page = await response.text();
    form = undefined;
    if (location) {
      address = new URL(location, address).href;
    } else if (page.includes('<form')) {
      const prompt = /name="prompt" value="(\w+)"/.exec(page)?.[1] ?? '';
      address = new URL(/<form[^>]* action="([^"]+)"/.exec(page)?.[1] ?? '', address).href;
      form = new URLSearchParams({ prompt, login: 'mei', password: 'x', decision: 'approve' });
    } else {
      return page;
    }
  }
}

/** Starts an MCP server with a certified authorization server, and returns its endpoint. */
async function startProvider(t: TestContext): Promise<string> {
  let handleRequest: RequestListener = () => {};
  const server = createServer((request, response) => handleRequest(request, response));
  const issuer = `http://127.0.0.1:${await listen(server)}`;
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  t.mock.method(console, 'warn', () => {});
  const provider = new Provider(issuer, {
    scopes: ['read', 'offline_access'],
    cookies: { keys: ['key'] },
    findAccount: (_, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    features: {
      registration: { enabled: true },
      revocation: { enabled: true },
      resourceIndicators: {
        enabled: true,
        useGrantedResource: () => true,
        getResourceServerInfo: () => ({ scope: 'read', accessTokenFormat: 'opaque' }),
      },
    },
  });
  handleRequest = provider.callback();
  const { origin } = await serveForTest(t, (_, response) => {
    const metadata = { resource: origin, authorization_servers: [issuer] };
    response.end(JSON.stringify(metadata));
  });
  return `${origin}/team/mcp`;
}

async function startPartner(t: TestContext): Promise<string> {
  const server = await startMcpServer({ kind: 'external', authOrigin: '' });
  t.after(server.stop);
  return `${server.origin}/notes/mcp`;
}

for (const [name, startServer] of Object.entries({ startPartner, startProvider })) {
  test(`obtains, refreshes and revokes a grant (${name})`, async (t) => {
    const resource = await startServer(t);
    let page = '';
    const { client, opened, log, lines } = start(async (url) => {
      page = await agree(url);
    });
    const connected = await connect(client, resource);
    assert.ok(connected.kind === 'connected', lines().join('\n'));
    const { credentials } = connected;
    assert.match(page, /data-outcome="success"/);
    const requested = new URL(opened[0] ?? '').searchParams;
    assert.equal(requested.get('code_challenge_method'), 'S256');
    assert.match(
      requested.get('redirect_uri') ?? '',
      /^http:\/\/127\.0\.0\.1:\d+\/oauth\/callback$/,
    );
    assert.ok(credentials.accessTokenExpiresAt > Date.now() + 60_000);

    const discovery = defaultDiscovery(resource);
    const refreshed = await client.refresh(credentials, discovery);
    assert.ok(refreshed.kind === 'refreshed', lines().join('\n'));
    assert.notEqual(refreshed.credentials.refreshToken, credentials.refreshToken);
    assert.deepEqual(await client.revoke(refreshed.credentials, discovery), { kind: 'revoked' });
    assert.equal((await client.refresh(refreshed.credentials, discovery)).kind, 'invalid_grant');

    const secrets = [credentials, refreshed.credentials].flatMap((entry) => [
      entry.accessToken,
      entry.refreshToken,
    ]);
    assert.ok(!secrets.some((secret) => log.join('\n').includes(secret)));
  });
}

test('offers the link of a sign-in page that cannot be opened, and goes on when it is used', async (t) => {
  const server = await startMcpServer({ kind: 'external', authOrigin: '' });
  t.after(server.stop);
  let authorized = 0;
  const { client, log } = start(() => assert.fail('no browser'), {
    onUnopened: (url) =>
      void offerSignInLink(url, {
        showMessage: async ({ buttons }) => buttons.indexOf('Copy link'),
        copyText: async (link) => void (await approveSignIn(link)),
        locale: () => 'en',
        log: (line) => log.push(line),
      }),
    onAuthorized() {
      authorized += 1;
    },
  });
  const resource = `${server.origin}/notes/mcp`;
  const result = await connect(client, resource);
  assert.deepEqual([result.kind, authorized], ['connected', 1], log.join('\n'));

  // On some systems, opening a page ends only with the browser, which may then report an error.
  const ended = Promise.withResolvers<void>();
  const { client: other, lines } = start(
    async (url) => {
      await approveSignIn(url);
      await ended.promise;
      throw new Error('The browser has crashed.');
    },
    { onUnopened: () => assert.fail('It was open.') },
  );
  assert.equal((await connect(other, resource)).kind, 'connected');
  ended.resolve();
  await t.waitFor(() => assert.match(lines().join('\n'), /could not be opened/));
});
