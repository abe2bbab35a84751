import assert from 'node:assert/strict';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl } from '../peers/harness/control.ts';
import { approveSignIn } from '../peers/mcp-server/approve-sign-in.ts';
import { startMcpServer } from '../peers/mcp-server/main.ts';
import { createCatalogList } from '../peers/mcp-server/services.ts';
import type { ConnectorListEntry } from '../src/connectors/page-api.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('connects services for the agent', async (t) => {
  const app = await startSignedInApp(t);
  const { user, desktop, appServer, authServer, directory, log } = app;
  const [external, internal] = await Promise.all([
    startMcpServer({ kind: 'external', authOrigin: authServer.origin }),
    startMcpServer({ kind: 'internal', authOrigin: authServer.origin }),
  ]);
  t.after(() => Promise.all([external.stop(), internal.stop()]));
  appServer.catalog.offer(
    createCatalogList({ external, internal }).filter(({ id }) => id !== 'clock'),
  );
  const credentials = join(directory, 'connector-credentials.json');

  /** Calls a function of the page's connector API. Returns one connector of the resulting list. */
  const ask = async (
    call: string,
    connectorId = 'notes',
  ): Promise<ConnectorListEntry | undefined> => {
    const list = (await user.evaluate(`ravkConnectors.${call}`)) as readonly ConnectorListEntry[];
    return list.find(({ id }) => id === connectorId);
  };
  const agent = () => createHarnessControl(app.launch());
  const agentHas = (...names: readonly string[]) =>
    t.waitFor(
      async () => {
        assert.deepEqual((await agent().toolNames('CONNECTORS_BRIDGE')).toSorted(), names, log());
      },
      { timeout: 60_000 },
    );
  const search = async (word: string) => {
    const call = { server: 'CONNECTORS_BRIDGE', name: 'notes_search', values: { word } } as const;
    return JSON.stringify(await agent().callTool(call));
  };
  const restart = async () => {
    await app.quit();
    app.start();
    await user.sees(SIGNED_IN_TEXT);
  };
  /** Counts the requests with this path or OAuth grant type. */
  const count = (kind: string, server: Pick<typeof external, 'requests'> = external) =>
    server.requests.filter(({ path, body }) => [path, body.grant_type].includes(kind)).length;

  /**
   * Approves the sign-in page of the service. Returns the parameters of its address, and the result
   * of the connection attempt.
   */
  async function connect(begin = () => ask("connect('notes')")) {
    const pages = () => desktop.calls.filter(({ operation }) => operation === 'open-external');
    const before = pages().length;
    const connected = begin();
    const opened = await until('the sign-in page of the service', () => pages()[before]);
    const page = new URL(String(opened.values[0]));
    assert.equal((await approveSignIn(page)).status, 200);
    return { parameters: page.searchParams, connected };
  }

  await t.test('signs in to a service in the system browser', async () => {
    await ask('refresh()');
    const { parameters, connected } = await connect();
    assert.equal(parameters.get('code_challenge_method'), 'S256');
    assert.equal(parameters.get('resource'), `${external.origin}/notes/mcp`);
    assert.match(parameters.get('redirect_uri') ?? '', /^http:\/\/127\.0\.0\.1:/);
    assert.equal((await connected)?.status, 'connected');
    await agentHas('handbook_look_up', 'notes_search');
    assert.match(await search('周一'), /周一：给港口工作室回电话/);
    assert.equal(statSync(credentials).mode & 0o777, 0o600);
    assert.doesNotMatch(readFileSync(credentials, 'utf8'), /mei\.|refreshToken/);
  });

  await t.test('renews an expired token once for all calls, and after each start', async () => {
    external.play('unauthorized', 1);
    const results = await Promise.all([search('周一'), search('周三')]);
    assert.match(results.join(), /给港口工作室回电话.*准备季度报告/);
    assert.equal(count('refresh_token'), 1);
    await restart();
    await agentHas('handbook_look_up', 'notes_search');
    assert.deepEqual([count('authorization_code'), count('refresh_token')], [1, 2]);
  });

  await t.test(
    'asks the user to reconnect after the service has refused to renew the token',
    async () => {
      external.play('unauthorized', 1);
      external.play('grant-refused', 1);
      assert.match(await search('周一'), /需重新连接/);
      assert.equal((await ask('list()'))?.status, 'needs_reconnect');
      await agentHas('handbook_look_up');
      assert.equal(existsSync(credentials), false);
    },
  );

  await t.test('revokes a token that arrives after the user has cancelled', async () => {
    external.play('token-late', 1);
    const { parameters, connected } = await connect();
    await until('the request for a token', () => count('authorization_code') === 2);
    assert.equal((await ask("cancel('notes')"))?.connectFailure, 'cancelled');
    await assert.rejects(fetch(parameters.get('redirect_uri') ?? ''));
    await connected;
    await until('the late token to be revoked', () => count('/revoke') === 1);
    assert.equal(existsSync(credentials), false);
  });

  await t.test(
    'disconnects at once, and revokes the token when the server is available again',
    async () => {
      await (await connect()).connected;
      external.play('revoke-unavailable');
      assert.equal((await ask("disconnect('notes')"))?.status, 'not_connected');
      await until(
        'the pending revocation to be shown',
        async () => (await ask('list()'))?.serverRevokePending,
      );
      await ask("disconnect('handbook')");
      await agentHas();
      const [revocations, exchanges] = [count('/revoke'), count('/oauth/exchange', authServer)];
      external.play('revoke-unavailable', 0);
      await restart();
      const pending = join(directory, 'connector-pending-token-revokes.json');
      await until('the revocation', () => !existsSync(pending));
      assert.equal((await ask('list()', 'handbook'))?.status, 'not_connected');
      assert.deepEqual(
        [count('/revoke'), count('/oauth/exchange', authServer)],
        [revocations + 1, exchanges],
      );
    },
  );

  await t.test('connects and disconnects with the buttons of the page', async () => {
    await user.clicks('连接器');
    await connect(async () => {
      await user.clicks('连接');
      return undefined;
    });
    await user.sees('已连接');
    await user.clicks('断开');
    await until('the disconnect', async () => (await ask('list()'))?.status === 'not_connected');
  });

  await t.test('offers a link to copy if no browser opens', async () => {
    desktop.fail('open-external', 'no browser');
    await user.clicks('连接');
    await user.sees('无法打开浏览器');
    await user.clicks('复制链接');
    await approveSignIn(String(desktop.calls.at(-1)?.values[0]));
    await user.sees('已连接');
    await user.clicks('断开');
    await until('the disconnect', async () => (await ask('list()'))?.status === 'not_connected');
  });

  await t.test('quits quickly although a service does not respond', async () => {
    external.play('silent');
    const pending = ask("connect('notes')").catch(() => {});
    await until('the request', () => external.requests.at(-1)?.body.method === 'initialize');
    const start = performance.now();
    await app.quit();
    // The app gives up after ten seconds.
    assert.ok(performance.now() - start < 9000, log());
    await pending;
  });
});
