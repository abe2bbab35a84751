import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { SIGNED_IN } from '../../account/test-session.ts';
import { createWorkspaceAssistants } from './service.ts';

const ENTRY = { id: 'a1', name: ' Quotes ', connectorIds: ['crm'], updatedAt: '2026-01-01T00:00Z' };
const response = (...assistants: readonly unknown[]) => ({ assistants });

/** Creates the service with a server that returns a body or a status, or never responds. */
function start(t: TestContext) {
  const folder = folderWith(t, {});
  const path = join(folder, 'workspace-assistants.json');
  const log: string[] = [];
  const state = {
    userId: 'mei' as string | null,
    organizationId: 'org-1' as string | null,
    slug: 'juniper' as string | null,
    response: response(ENTRY) as object | number | 'silence',
    requests: 0,
    changes: 0,
  };
  const service = createWorkspaceAssistants({
    userData: folder,
    appOrigin: 'https://app.test/',
    session: {
      getState: () => ({
        ...SIGNED_IN,
        user: state.userId ? { id: state.userId } : undefined,
        workspaceSlug: state.slug ?? undefined,
      }),
      getAccessToken: async () => state.userId && `token of ${state.userId}`,
      refreshAccessToken: async () => null,
    },
    getSignedInUserId: () => state.userId,
    getOrganizationId: () => state.organizationId,
    getWorkspaceSlug: async () => state.slug,
    async request(url, { signal } = {}) {
      assert.equal(url, `https://app.test/s/${state.slug}/api/desk/assistants`);
      state.requests += 1;
      const given = state.response;
      if (given === 'silence') {
        await new Promise((_, reject) => {
          signal?.addEventListener('abort', () => reject(signal.reason));
        });
      }
      return typeof given === 'number'
        ? new Response('', { status: given })
        : new Response(JSON.stringify(given));
    },
    pollIntervalMs: 1000,
    logger: (line) => log.push(line.replace('workspace assistants: ', '')),
    onChanged: () => void state.changes++,
  });
  const ids = async () => {
    const read = await service.read();
    return read.kind === 'present' ? read.cache.assistants.map(({ id }) => id) : read.kind;
  };
  return { service, state, log, path, ids };
}

test('keeps valid assistants, and logs which invalid ones it leaves out', async (t) => {
  const { service, state, log, path } = start(t);
  const skill = { marketId: 'm1', name: 'price-list' };
  const material = { kind: 'file', nodeId: 'n1', name: ' Prices ', purpose: null };
  state.response = {
    canUpload: true,
    assistants: [
      {
        ...ENTRY,
        connectorNames: { crm: ' Customers ', other: 'Other' },
        skills: [skill, { ...skill, marketId: 'm2' }],
        materials: [material, material],
        contentUpdatedAt: 'x'.repeat(65),
        more: 1,
      },
      { ...ENTRY, name: 'Again' },
      { ...ENTRY, id: '__proto__' },
      { ...ENTRY, id: 'a/b' },
      { ...ENTRY, id: 'a2', materials: [{ ...material, purpose: 'one\ntwo' }] },
      { ...ENTRY, id: 'a3', updatedAt: 'soon' },
      { ...ENTRY, id: 'a4', skills: [null] },
    ],
  };
  assert.deepEqual(await service.refresh(), {
    kind: 'updated',
    count: 2,
    dropped: new Map([
      ['ws:a/b', 'id'],
      ['ws:a2', 'materials'],
      ['ws:a3', 'updatedAt'],
      ['ws:a4', 'skills'],
    ]),
  });
  const read = await service.read();
  assert.ok(read.kind === 'present');
  assert.deepEqual(read.cache.assistants[0], {
    id: 'ws:a1',
    source: 'workspace',
    name: 'Quotes',
    description: '',
    instructions: '',
    connectorIds: ['crm'],
    connectorNames: { crm: 'Customers' },
    skillNames: ['price-list'],
    skills: [skill],
    materials: [{ source: 'team-space', kind: 'file', ref: 'n1', purpose: '', name: 'Prices' }],
    createdAt: Date.UTC(2026, 0),
    updatedAt: Date.UTC(2026, 0),
  });
  assert.equal(read.cache.assistants[1]?.id, 'ws:__proto__');
  assert.equal(read.cache.canUpload, true);
  assert.deepEqual(log, [
    'skipped entry 1 (repeated id)',
    'skipped entry 3 (invalid id)',
    'skipped entry 4 (invalid materials)',
    'skipped entry 5 (invalid updatedAt)',
    'skipped entry 6 (invalid skills)',
  ]);

  // The file is checked more strictly, and each problem is logged once.
  const cache = JSON.parse(readFileSync(path, 'utf8'));
  cache.assistants[0].connectorNames.other = 'Other';
  writeFileSync(path, JSON.stringify(cache));
  for (const _ of [1, 2]) {
    const again = await service.read();
    assert.equal(again.kind === 'present' && again.cache.assistants.length, 1);
  }
  assert.deepEqual(log.slice(5), ['skipped cached entry 0 (invalid connectorNames)']);
});

test('keeps the last list if the server fails, and logs only the first failure', async (t) => {
  const { service, state, log, path, ids } = start(t);
  state.response = response(
    ...Array.from({ length: 201 }, (_, id) => ({ ...ENTRY, id: `a${id}` })),
  );
  const full = await service.refresh();
  assert.ok(full.kind === 'updated');
  assert.deepEqual([...full.dropped], [['ws:a200', 'too-many']]);
  assert.equal((await ids()).length, 200);
  assert.deepEqual(log.splice(0), ['skipped entry 200 (more assistants than Desk keeps)']);
  const before = readFileSync(path, 'utf8');
  for (const failure of [500, 502, { assistants: 'none' }]) {
    state.response = failure;
    assert.equal((await service.refresh()).kind, 'kept');
  }
  assert.equal(readFileSync(path, 'utf8'), before);
  assert.deepEqual(log.splice(0), ['The workspace assistants answered 500; keeping the last list']);
  assert.equal(state.changes, 1);
  state.response = 403;
  assert.deepEqual(await service.refresh(), { kind: 'updated', count: 0, dropped: new Map() });
  assert.deepEqual(await ids(), []);
  assert.match(log.join(), /no workspace assistants.*the list answers again/);
  await service.refresh();
  assert.equal(state.changes, 2);

  for (const [text, message] of [
    ['{"version":2}', /not one this version reads/],
    ['{"ver', /not JSON/],
  ] as const) {
    writeFileSync(path, text);
    const read = await service.read();
    assert.match(read.kind === 'unreadable' ? read.message : read.kind, message);
  }
});

test('never shows a user the list of another user or workspace', async (t) => {
  const { service, state, log, path, ids } = start(t);
  await service.refresh();
  state.response = 'silence';
  const hanging = service.refresh();
  assert.equal(service.refresh(), hanging);
  while (state.requests < 2) await new Promise(setImmediate);
  await service.clearForSignOut();
  assert.equal(existsSync(path), false);

  // The next user does not wait for the response to the first one's request.
  state.userId = 'jonas';
  state.response = response({ ...ENTRY, id: 'b1' });
  assert.deepEqual(await service.refresh(), { kind: 'updated', count: 1, dropped: new Map() });
  assert.deepEqual(await hanging, { kind: 'kept', message: 'signed out during the read' });
  assert.deepEqual(await ids(), ['ws:b1']);

  // The old list is removed even if the new one cannot be loaded.
  for (const [change, reason] of [
    [{ userId: 'ann' }, /another user/],
    [{ organizationId: 'org-2' }, /organization changed/],
    [{ slug: 'harbour' }, /workspace changed/],
  ] as const) {
    state.response = response(ENTRY);
    await service.refresh();
    Object.assign(state, change, { response: 500 });
    await service.refresh();
    assert.equal(await ids(), 'absent');
    assert.match(log.join('\n'), reason);
  }
});
