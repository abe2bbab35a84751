import assert from 'node:assert/strict';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl } from '../peers/harness/control.ts';
import { startMcpServer } from '../peers/mcp-server/main.ts';
import { catalogOf } from '../peers/mcp-server/services.ts';
import type { ConnectorListEntry } from '../src/connectors/channels.ts';
import { until } from './support/until.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('a service is connected once, works for the agent after every start, and is given back', async (t) => {
  const app = await startWork(t);
  const { person, desktop, appServer, authServer, directory, log } = app;
  const [external, internal] = await Promise.all([
    startMcpServer({ kind: 'external', authOrigin: authServer.origin }),
    startMcpServer({ kind: 'internal', authOrigin: authServer.origin }),
  ]);
  t.after(() => Promise.all([external.stop(), internal.stop()]));
  appServer.offer(catalogOf({ external, internal }).filter(({ id }) => id === 'notes'));

  /** What the page gets from `ravkConnectors`. */
  const ask = async (call: string): Promise<ConnectorListEntry | undefined> => {
    const answer = await person.evaluate(`ravkConnectors.${call}`);
    return (answer as readonly ConnectorListEntry[])[0];
  };
  const sees = async (what: string, isSo: (entry: ConnectorListEntry) => unknown) => {
    const end = Date.now() + 30_000;
    while (Date.now() < end) {
      const entry = await ask('list()');
      if (entry && isSo(entry)) return;
      await t.waitFor(() => {});
    }
    assert.fail(`never ${what}: ${JSON.stringify(await ask('list()'))}\n${log()}`);
  };
  const agent = () => createHarnessControl(app.launch());
  const agentHas = (names: readonly string[]) =>
    t.waitFor(
      async () => assert.deepEqual(await agent().toolNames('CONNECTORS_BRIDGE'), names, log()),
      { timeout: 20_000 },
    );
  const restart = async () => {
    await app.quit();
    app.start();
    await person.sees(AT_WORK);
  };
  const count = (what: string) =>
    external.requests.filter(({ path, body }) => [path, body.grant_type].includes(what)).length;

  await ask('refresh()');
  const connecting = ask("connect('notes')");
  const opened = await until('the sign-in page of the service', () =>
    desktop.calls.find(({ operation }) => operation === 'open-external'),
  );
  const page = new URL(String(opened.values[0]));
  assert.equal(page.searchParams.get('code_challenge_method'), 'S256');
  assert.equal(page.searchParams.get('resource'), `${external.origin}/notes/mcp`);
  assert.match(page.searchParams.get('redirect_uri') ?? '', /^http:\/\/127\.0\.0\.1:/);
  const body = new URLSearchParams({ decision: 'approve' });
  const approved = await fetch(page, { method: 'POST', body, redirect: 'manual' });
  assert.equal((await fetch(approved.headers.get('location') ?? '')).status, 200);
  assert.equal((await connecting)?.status, 'connected');

  await agentHas(['notes_search']);
  const call = {
    server: 'CONNECTORS_BRIDGE',
    name: 'notes_search',
    values: { word: '周一' },
  } as const;
  assert.match(JSON.stringify(await agent().callTool(call)), /周一：给港口工作室回电话/);
  const file = join(directory, 'connector-credentials.json');
  assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.doesNotMatch(readFileSync(file, 'utf8'), /mei\.|refreshToken/);

  await restart();
  await agentHas(['notes_search']);
  assert.deepEqual([count('authorization_code'), count('refresh_token')], [1, 1]);

  external.play('revoke-unavailable');
  assert.equal((await ask("disconnect('notes')"))?.status, 'not_connected');
  await sees('told that the server does not know yet', (entry) => entry.serverRevokePending);
  await agentHas([]);
  await app.quit();
  external.play('revoke-unavailable', 0);
  const before = count('/revoke');
  app.start();
  await person.sees(AT_WORK);
  const pending = join(directory, 'connector-pending-token-revokes.json');
  await until('the revocation', () => !existsSync(pending));
  assert.equal(count('/revoke'), before + 1);

  external.play('silent');
  const hanging = ask("connect('notes')").catch(() => {});
  await until('the request', () => external.requests.at(-1)?.body.method === 'initialize');
  const began = performance.now();
  await app.quit();
  // The app gives up after ten seconds.
  assert.ok(performance.now() - began < 9000, log());
  await hanging;
});
