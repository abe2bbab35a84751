import assert from 'node:assert/strict';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl } from '../peers/harness/control.ts';
import { approveSignIn } from '../peers/mcp-server/approve-sign-in.ts';
import { startMcpServer } from '../peers/mcp-server/main.ts';
import { createCatalogList } from '../peers/mcp-server/services.ts';
import type { ConnectorListEntry } from '../src/connectors/channels.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('services that people connect work for the agent', async (t) => {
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

  /** What the page gets from `ravkConnectors`, of the notes unless another is asked for. */
  const ask = async (call: string, of = 'notes'): Promise<ConnectorListEntry | undefined> => {
    const list = (await user.evaluate(`ravkConnectors.${call}`)) as readonly ConnectorListEntry[];
    return list.find(({ id }) => id === of);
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
  const count = (what: string, server: Pick<typeof external, 'requests'> = external) =>
    server.requests.filter(({ path, body }) => [path, body.grant_type].includes(what)).length;

  /** Goes through the service's sign-in page; answers its address and how the connect ends. */
  async function connect(begin = () => ask("connect('notes')")) {
    const pages = () => desktop.calls.filter(({ operation }) => operation === 'open-external');
    const before = pages().length;
    const connected = begin();
    const opened = await until('the sign-in page of the service', () => pages()[before]);
    const page = new URL(String(opened.values[0]));
    assert.equal((await approveSignIn(page)).status, 200);
    return { asked: page.searchParams, connected };
  }

  await t.test('after one sign-in, in the browser', async () => {
    await ask('refresh()');
    const { asked, connected } = await connect();
    assert.equal(asked.get('code_challenge_method'), 'S256');
    assert.equal(asked.get('resource'), `${external.origin}/notes/mcp`);
    assert.match(asked.get('redirect_uri') ?? '', /^http:\/\/127\.0\.0\.1:/);
    assert.equal((await connected)?.status, 'connected');
    await agentHas('handbook_look_up', 'notes_search');
    assert.match(await search('周一'), /周一：给港口工作室回电话/);
    assert.equal(statSync(credentials).mode & 0o777, 0o600);
    assert.doesNotMatch(readFileSync(credentials, 'utf8'), /mei\.|refreshToken/);
  });

  await t.test('for months: a token is renewed once for all, and after each start', async () => {
    external.play('unauthorized', 1);
    const results = await Promise.all([search('周一'), search('周三')]);
    assert.match(results.join(), /给港口工作室回电话.*准备季度报告/);
    assert.equal(count('refresh_token'), 1);
    await restart();
    await agentHas('handbook_look_up', 'notes_search');
    assert.deepEqual([count('authorization_code'), count('refresh_token')], [1, 2]);
  });

  await t.test('until the service refuses, and then both are told what to do', async () => {
    external.play('unauthorized', 1);
    external.play('grant-refused', 1);
    assert.match(await search('周一'), /需重新连接/);
    assert.equal((await ask('list()'))?.status, 'needs_reconnect');
    await agentHas('handbook_look_up');
    assert.equal(existsSync(credentials), false);
  });

  await t.test('not when the person has thought better of it', async () => {
    external.play('token-late', 1);
    const { asked, connected } = await connect();
    await until('the request for a token', () => count('authorization_code') === 2);
    assert.equal((await ask("cancel('notes')"))?.connectFailure, 'cancelled');
    await assert.rejects(fetch(asked.get('redirect_uri') ?? ''));
    await connected;
    await until('the late grant to be given back', () => count('/revoke') === 1);
    assert.equal(existsSync(credentials), false);
  });

  await t.test(
    'no more once disconnected, and their servers are told when they can be',
    async () => {
      await (await connect()).connected;
      external.play('revoke-unavailable');
      assert.equal((await ask("disconnect('notes')"))?.status, 'not_connected');
      await until('the notice of it', async () => (await ask('list()'))?.serverRevokePending);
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

  await t.test('on a page where people click', async () => {
    await user.clicks('连接器');
    await connect(async () => {
      await user.clicks('连接');
      return undefined;
    });
    await user.sees('已连接');
    await user.clicks('断开');
    await until('the disconnect', async () => (await ask('list()'))?.status === 'not_connected');
  });

  await t.test('also through a copied link, if no browser opens', async () => {
    desktop.fail('open-external', 'no browser');
    await user.clicks('连接');
    await user.sees('无法打开浏览器');
    await user.clicks('复制链接');
    await approveSignIn(String(desktop.calls.at(-1)?.values[0]));
    await user.sees('已连接');
    await user.clicks('断开');
    await until('the disconnect', async () => (await ask('list()'))?.status === 'not_connected');
  });

  await t.test('and keep nobody from quitting when they hang', async () => {
    external.play('silent');
    const hanging = ask("connect('notes')").catch(() => {});
    await until('the request', () => external.requests.at(-1)?.body.method === 'initialize');
    const began = performance.now();
    await app.quit();
    // The app gives up after ten seconds.
    assert.ok(performance.now() - began < 9000, log());
    await hanging;
  });
});
