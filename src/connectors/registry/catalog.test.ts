import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { startAppServer } from '../../../peers/app-server/main.ts';
import { issueAccessToken } from '../../../peers/common/access-token.ts';
import { serveForTest } from '../../../peers/common/listen.ts';
import { findTestUser } from '../../../peers/common/test-users.ts';
import { deskCatalogUrl, fetchDeskCatalog } from './catalog.ts';

test("loads the workspace's catalog with the user's token", async (t) => {
  const url = 'https://notes.example/mcp';
  const server = await startAppServer({
    services: [{ id: 'notes', name: 'Notes', url, kind: 'external' }],
  });
  t.after(server.stop);
  const mei = findTestUser('mei');
  assert.ok(mei);
  const load = (slug: string, timeoutMs = 15_000) =>
    fetchDeskCatalog({
      url: deskCatalogUrl(`${server.origin}/`, slug) ?? assert.fail(),
      accessToken: issueAccessToken(mei, 60),
      timeoutMs,
    });
  const result = await load('juniper');
  assert.equal(result.kind === 'ok' && result.services[0]?.url, url);
  assert.equal(server.requests[0]?.path, '/s/juniper/api/desk/mcp-catalog?includeUngranted=1');

  const unavailable = (message: string) => ({ kind: 'unavailable', message });
  assert.deepEqual(await load('a/b'), unavailable('The MCP catalog answered 404'));
  server.play('silent');
  const late = unavailable('The MCP catalog did not answer within 50 ms');
  assert.deepEqual(await load('juniper', 50), late);
  await server.stop();
  const gone = await load('juniper');
  assert.match(gone.kind === 'unavailable' ? gone.message : '', /^Could not reach .*ECONNREFUSED/);
});

/** Loads the catalog from a server that responds with this body. */
async function fetchBody(t: TestContext, body: string, status = 200) {
  const { origin } = await serveForTest(t, (_, response) => response.writeHead(status).end(body));
  return fetchDeskCatalog({ url: origin, accessToken: 'a', timeoutMs: 15_000 });
}

test('skips unusable services', async (t) => {
  const good = {
    id: ' notes ',
    name: ' Notes ',
    url: ' https://notes.example/MCP? ',
    kind: 'external',
  };
  const scopes = [' b', 'a', 'b', '', 3];
  const timeouts: readonly (readonly [unknown, number])[] = [
    [2.5, 2500],
    [1e-9, 1],
    [1e9, 2 ** 31 - 1],
    [0, 60_000],
    ['5', 60_000],
  ];
  const services = [
    null,
    { ...good, id: ' ' },
    { ...good, id: 'personal_notes' },
    { ...good, url: 'http://notes.example/mcp' },
    { ...good, kind: 'External' },
    { ...good, description: ' ', scopes },
    { ...good, name: 'Second' },
    { ...good, id: 'internal', kind: 'internal', url: 'http://localhost:1/mcp', scopes },
    { ...good, id: 'no scopes', kind: 'internal', scopes: [] },
    ...timeouts.map(([timeoutSeconds], index) => ({ ...good, id: `${index}`, timeoutSeconds })),
  ];
  const result = await fetchBody(t, JSON.stringify({ services }));
  assert.ok(result.kind === 'ok');
  const [notes, internal, unscoped, ...others] = result.services;
  assert.deepEqual(notes, {
    id: 'notes',
    name: 'Notes',
    description: undefined,
    url: 'https://notes.example/MCP?',
    kind: 'external',
    requestTimeoutMs: 60_000,
    scopes: undefined,
  });
  assert.deepEqual([internal?.scopes, unscoped?.scopes], [['a', 'b'], []]);
  assert.deepEqual(
    others.map(({ requestTimeoutMs }) => requestTimeoutMs),
    timeouts.map(([, milliseconds]) => milliseconds),
  );
});

test('does not mistake another response for an empty catalog', async (t) => {
  assert.deepEqual(await fetchBody(t, '{"services":[]}'), { kind: 'ok', services: [] });
  const responses: readonly (readonly [string, RegExp, number?])[] = [
    ['{"services":{}}', /no services array/],
    ['[]', /no services array/],
    ['<html>', /non-JSON/],
    ['{"services":[]}', /answered 503/, 503],
  ];
  for (const [body, message, status] of responses) {
    const result = await fetchBody(t, body, status);
    assert.match(result.kind === 'unavailable' ? result.message : '', message);
  }
});
