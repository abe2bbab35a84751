import assert from 'node:assert/strict';
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { approveSignIn } from '../../../peers/mcp-server/approve-sign-in.ts';
import type { ConnectorListEntry } from '../page-api.ts';
import { connectorStorageKey } from '../storage-key.ts';
import type { ConnectorRegistry } from './registry.ts';
import { startTestWorkspace } from './test-workspace.ts';

type List = readonly ConnectorListEntry[];

/** Long enough for a busy computer. */
const LONG_WAIT = { timeout: 60_000 };

const statuses = (list: List) => list.map(({ id, status }) => `${id} ${status}`).join(', ');

async function waitForStatuses(
  t: TestContext,
  registry: ConnectorRegistry,
  expected: string,
): Promise<void> {
  await t.waitFor(() => assert.equal(statuses(registry.list()), expected), LONG_WAIT);
}

/** Sends a request to the bridge, as the harness does. */
async function send(
  { bridge }: ConnectorRegistry,
  method: string,
  params: object = {},
  signal?: AbortSignal,
) {
  const answer = await fetch(bridge.info?.url ?? '', {
    method: 'POST',
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
    signal: signal ?? null,
  });
  return Object(await answer.json()).result;
}

async function toolNames(registry: ConnectorRegistry): Promise<string> {
  const { tools } = await send(registry, 'tools/list');
  return tools
    .map(({ name }: { name: string }) => name)
    .sort()
    .join(' ');
}

test('lists the workspace catalog, connects services, and restores them after a restart', async (t) => {
  const { startRegistry, external, internal, count, grantsOf } = await startTestWorkspace(t);
  const registry = await startRegistry();
  await waitForStatuses(
    t,
    registry,
    'handbook connected, notes not_connected, clock not_connected',
  );
  assert.equal(registry.directoryKnown(), true);
  assert.equal(await toolNames(registry), 'handbook_look_up');

  const [one, other] = await Promise.all([registry.connect('notes'), registry.connect('notes')]);
  assert.equal(one, other);
  await registry.connect('clock');
  assert.equal(await toolNames(registry), 'clock_now handbook_look_up notes_search');
  const call = { name: 'notes_search', arguments: { word: '周一' } };
  const result = await send(registry, 'tools/call', call);
  assert.deepEqual(result.content, [{ type: 'text', text: '周一：给港口工作室回电话' }]);
  await registry.disconnect('handbook');
  await registry.stop();

  const exchanges = count(internal, 'initialize');
  const next = await startRegistry();
  await waitForStatuses(t, next, 'handbook not_connected, notes connected, clock connected');
  await t.waitFor(
    async () => assert.equal(await toolNames(next), 'clock_now notes_search'),
    LONG_WAIT,
  );
  assert.deepEqual(
    [count(external, 'refresh_token'), count(internal, 'initialize')],
    [1, exchanges],
  );

  const list = await next.disconnect('notes');
  assert.equal(statuses(list), 'handbook not_connected, notes not_connected, clock connected');
  assert.equal(grantsOf(), 0);
});

test('calls a tool at the connector that has published it', async (t) => {
  const { startRegistry, appServer, external } = await startTestWorkspace(t);
  const url = (service: string) => `${external.origin}/${service}/mcp`;
  const kind = 'external';
  appServer.catalog.offer([
    { id: 'a', name: 'A', url: url('clock'), kind },
    { id: 'a_b', name: 'B', url: `${url('clock')}?b`, kind },
  ]);
  const registry = await startRegistry();
  await waitForStatuses(t, registry, 'a not_connected, a_b not_connected');
  await registry.connect('a');
  await registry.connect('a_b');
  const { isError } = await send(registry, 'tools/call', { name: 'a_b_now' });
  assert.equal(isError, false);
});

test('cancels a call at its server when the agent gives it up', async (t) => {
  const { startRegistry, external, count } = await startTestWorkspace(t);
  const registry = await startRegistry();
  await t.waitFor(() => assert.equal(registry.list().length, 3), LONG_WAIT);
  await registry.connect('notes');
  external.play('tools-silent', 1);
  const agent = new AbortController();
  const call = send(registry, 'tools/call', { name: 'notes_search' }, agent.signal);
  await t.waitFor(() => assert.equal(count(external, 'tools/call'), 1), LONG_WAIT);
  agent.abort();
  await assert.rejects(call);
  await t.waitFor(() => assert.equal(count(external, 'notifications/cancelled'), 1), LONG_WAIT);
});

test('never uses the connectors of a former user, and revokes all grants on sign-out', async (t) => {
  const { world, startRegistry, external, count, credentials, grantsOf } =
    await startTestWorkspace(t);
  const registry = await startRegistry();
  const fresh = 'handbook connected, notes not_connected, clock not_connected';
  await waitForStatuses(t, registry, fresh);
  await registry.connect('notes');

  const { promise, resolve } = Promise.withResolvers<void>();
  world.onWorkspaceRequest = () => promise;
  world.signedIn = 'jonas';
  const refreshed = registry.refresh();
  assert.deepEqual([registry.list(), await toolNames(registry)], [[], '']);
  // Adding a connector during the refresh makes its result stale, so the catalog is loaded again.
  const personal = { name: 'Mine', url: `${external.origin}/clock/mcp`, timeoutSeconds: 5 };
  assert.equal((await registry.addPersonal(personal)).length, 1);
  resolve();
  await refreshed;
  assert.match(
    statuses(registry.list()),
    /^handbook .*, notes not_connected, .*, personal_\w+ not/,
  );

  // Mei has a grant as well.
  await registry.connect('notes');
  assert.equal(grantsOf(), 2);
  const url = `${external.origin}/notes/mcp`;
  const revoked = ['mei', 'jonas'].map(
    (userId) =>
      credentials.read(connectorStorageKey({ userId, organizationId: 'org-juniper' }, url))
        ?.refreshToken,
  );
  await registry.clearForSignOut();
  assert.deepEqual([registry.list(), grantsOf(), registry.directoryKnown()], [[], 0, false]);
  await t.waitFor(() => assert.equal(count(external, '/revoke'), 2), LONG_WAIT);
  const sent = external.requests.filter(({ path }) => path === '/revoke');
  assert.deepEqual(sent.map(({ body }) => body.token).sort(), revoked.sort());
});

test('ignores a catalog that arrives after the sign-out', async (t) => {
  const { world, startRegistry } = await startTestWorkspace(t);
  const registry = await startRegistry();
  await t.waitFor(() => assert.equal(registry.list().length, 3), LONG_WAIT);
  for (const load of [registry.refreshFromUi, registry.refresh]) {
    const requested = Promise.withResolvers<void>();
    const response = Promise.withResolvers<void>();
    world.onWorkspaceRequest = () => {
      requested.resolve();
      return response.promise;
    };
    const loading = Promise.allSettled([load()]);
    await requested.promise;
    await registry.clearForSignOut();
    response.resolve();
    await loading;
    assert.deepEqual([registry.list(), registry.directoryKnown()], [[], false]);
    await registry.refresh();
    assert.equal(registry.list().length, 3);
  }
});

test('keeps the list empty while the user signs out', async (t) => {
  const { world, startRegistry } = await startTestWorkspace(t);
  const workspace = Promise.withResolvers<void>();
  world.onWorkspaceRequest = () => workspace.promise;
  const registry = await startRegistry(50);
  // A manual refresh waits for the first list.
  const refreshed = Promise.allSettled([registry.refreshFromUi()]);
  world.session.abort();
  await registry.clearForSignOut();
  workspace.resolve();
  await refreshed;
  await t.waitFor(
    () => assert.match(world.log.join('\n'), /connector catalog poll: .*; keeping the current/),
    LONG_WAIT,
  );
  assert.deepEqual([registry.list(), registry.directoryKnown()], [[], false]);
});

test('updates the list from the catalog, and keeps connectors that have not changed', async (t) => {
  const workspace = await startTestWorkspace(t);
  const { world, startRegistry, appServer, authServer, external, internal } = workspace;
  const { services, count, grantsOf } = workspace;
  authServer.play('service-not-granted');
  appServer.catalog.offer(services.slice(0, 2));
  const registry = await startRegistry(400);
  await waitForStatuses(t, registry, 'handbook not_granted, notes not_connected');
  await registry.connect('notes');
  authServer.play('service-not-granted', 0);
  await waitForStatuses(t, registry, 'handbook connected, notes connected');

  const exchanges = count(authServer, '/oauth/exchange');
  const sessions = count(external, 'initialize');
  const [handbook, ...others] = services;
  assert.ok(handbook);
  appServer.catalog.offer([{ ...handbook, scopes: ['handbook:write'] }, ...others]);
  await waitForStatuses(t, registry, 'handbook connected, notes connected, clock not_connected');
  await t.waitFor(
    () => assert.equal(count(authServer, '/oauth/exchange'), exchanges + 1),
    LONG_WAIT,
  );
  assert.deepEqual([count(external, 'initialize'), count(internal, 'initialize')], [sessions, 1]);

  // The notes become a service of the workspace, so their grant is no longer needed.
  appServer.catalog.offer(services.map((service) => ({ ...service, kind: 'internal' })));
  await t.waitFor(
    () => assert.deepEqual([count(external, '/revoke'), grantsOf()], [1, 0]),
    LONG_WAIT,
  );

  appServer.play('catalog-unavailable');
  await t.waitFor(
    () => assert.match(world.log.join('\n'), /answered 503; keeping the current/),
    LONG_WAIT,
  );
  assert.equal(registry.list().length, 3);
  await assert.rejects(registry.refreshFromUi(), /Could not refresh the connector catalog: /);
});

test("adds and removes the user's own connectors, but none for the workspace's servers", async (t) => {
  const { startRegistry, appServer, external, internal } = await startTestWorkspace(t);
  const registry = await startRegistry();
  await t.waitFor(() => assert.equal(registry.list().length, 3), LONG_WAIT);
  const input = { name: 'Mine', url: `${external.origin}/clock/mcp`, timeoutSeconds: 5 };
  for (const origin of [appServer.origin, internal.origin]) {
    const refused = registry.addPersonal({ ...input, url: `${origin}/mcp` });
    await assert.rejects(refused, /^Error: Use the workspace directory for internal services\.$/);
  }
  const added = (await registry.addPersonal(input)).at(-1);
  assert.ok(added?.personal && added.status === 'not_connected');
  assert.equal((await registry.connect(added.id)).at(-1)?.status, 'connected');
  assert.equal((await registry.removePersonal(added.id)).length, 3);
  await assert.rejects(registry.connect(added.id), /^Error: Unknown connector: personal_/);
});

test('asks before each sign-in for a connector that the user has added, and for no other', async (t) => {
  const { world, startRegistry, external } = await startTestWorkspace(t);
  const questions: string[] = [];
  let answer = 'Continue';
  world.choose = ({ detail, buttons }) => {
    questions.push(detail);
    return buttons.indexOf(answer);
  };
  const registry = await startRegistry();
  await t.waitFor(() => assert.equal(registry.list().length, 3), LONG_WAIT);
  await registry.connect('notes');
  assert.equal(questions.length, 0);

  const input = { name: 'Mine', url: `${external.origin}/notes/mcp`, timeoutSeconds: 5 };
  const id = (await registry.addPersonal(input)).at(-1)?.id ?? '';
  assert.equal((await registry.connect(id)).at(-1)?.status, 'connected');
  assert.equal(questions.length, 1);
  assert.ok(questions.join().includes(`, ${new URL(external.origin).host} can use your account`));
  answer = 'Cancel';
  assert.equal((await registry.reconnect(id)).at(-1)?.connectFailure, 'cancelled');
  assert.equal(questions.length, 2);
});

test('opens the sign-in page again on a second click, and reports a cancelled connect', async (t) => {
  const { world, startRegistry } = await startTestWorkspace(t);
  const registry = await startRegistry();
  await t.waitFor(() => assert.equal(registry.list().length, 3), LONG_WAIT);
  const notes = () => registry.list().find(({ id }) => id === 'notes');
  assert.equal((await registry.cancelConnect('notes'))[1]?.connectFailure, undefined);
  const pages: string[] = [];
  world.browse = async (url) => void pages.push(url);
  const connecting = registry.connect('notes');
  await t.waitFor(() => assert.equal(pages.length, 1), LONG_WAIT);
  assert.equal(notes()?.signInInBrowser, true);
  void registry.connect('notes');
  assert.equal(pages[1], pages[0]);
  await registry.cancelConnect('notes');
  await connecting;
  assert.deepEqual([notes()?.status, notes()?.connectFailure], ['not_connected', 'cancelled']);
});

test('revokes a grant that cannot be stored, or that arrives while the app quits', async (t) => {
  const { world, folder, startRegistry, external, count } = await startTestWorkspace(t);
  const registry = await startRegistry();
  await t.waitFor(() => assert.equal(registry.list().length, 3), LONG_WAIT);
  // Makes the file unreadable. A folder in its place also works for root.
  const file = join(folder, 'connector-credentials.json');
  world.browse = async (url) => {
    mkdirSync(file);
    await approveSignIn(url);
  };
  await assert.rejects(registry.connect('notes'), /EISDIR/);
  assert.equal(registry.list()[1]?.connectFailure, 'failed');
  await t.waitFor(() => assert.equal(count(external, '/revoke'), 1), LONG_WAIT);

  // The app quits before the token arrives.
  rmSync(file, { recursive: true });
  world.browse = approveSignIn;
  external.play('token-late', 1);
  void registry.connect('notes');
  await t.waitFor(() => assert.equal(count(external, 'authorization_code'), 2), LONG_WAIT);
  await registry.stop();
  await startRegistry();
  await t.waitFor(() => assert.equal(count(external, '/revoke'), 2), LONG_WAIT);
});

test('stops within seconds, even if no server responds', async (t) => {
  const { startRegistry, external, internal, appServer } = await startTestWorkspace(t);
  const registry = await startRegistry();
  await t.waitFor(() => assert.equal(registry.list().length, 3), LONG_WAIT);
  await registry.connect('notes');
  for (const server of [external, internal, appServer]) server.play('silent');
  const calls = [send(registry, 'tools/call', { name: 'notes_search' }), registry.refreshFromUi()];
  const ends = Promise.allSettled(calls);
  await t.waitFor(
    () => assert.equal(external.requests.at(-1)?.body.method, 'tools/call'),
    LONG_WAIT,
  );
  const began = performance.now();
  await registry.stop();
  assert.ok(performance.now() - began < 4500);
  await ends;
});
