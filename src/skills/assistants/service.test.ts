import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { SIGNED_IN } from '../../account/test-session.ts';
import { createWorkspaceAssistants } from './service.ts';

const ENTRY = { id: 'a1', name: ' Quotes ', connectorIds: ['crm'], updatedAt: '2026-01-01T00:00Z' };
const answer = (...assistants: readonly unknown[]) => ({ assistants });

/** The service of somebody whose server answers what the test says: a body, a status, or nothing ever. */
function start(t: TestContext) {
  const folder = folderWith(t, {});
  const path = join(folder, 'workspace-assistants.json');
  const log: string[] = [];
  const world = {
    userId: 'mei' as string | null,
    organizationId: 'org-1' as string | null,
    slug: 'juniper' as string | null,
    answer: answer(ENTRY) as object | number | 'silence',
    requests: 0,
    changes: 0,
  };
  const service = createWorkspaceAssistants({
    userData: folder,
    appOrigin: 'https://app.test/',
    session: {
      getState: () => ({
        ...SIGNED_IN,
        user: world.userId ? { id: world.userId } : undefined,
        workspaceSlug: world.slug ?? undefined,
      }),
      getAccessToken: async () => world.userId && `token of ${world.userId}`,
      refreshAccessToken: async () => null,
    },
    getSignedInUserId: () => world.userId,
    getOrganizationId: () => world.organizationId,
    getWorkspaceSlug: async () => world.slug,
    async request(url, { signal }) {
      assert.equal(url, `https://app.test/s/${world.slug}/api/desk/assistants`);
      world.requests += 1;
      const given = world.answer;
      if (given === 'silence') {
        await new Promise((_, reject) => {
          signal?.addEventListener('abort', () => reject(signal.reason));
        });
      }
      return typeof given === 'number'
        ? { status: given, text: async () => '' }
        : { status: 200, text: async () => JSON.stringify(given) };
    },
    pollIntervalMs: 1000,
    logger: (line) => log.push(line.replace('workspace assistants: ', '')),
    onChanged: () => void world.changes++,
  });
  const ids = async () => {
    const read = await service.read();
    return read.kind === 'present' ? read.cache.assistants.map(({ id }) => id) : read.kind;
  };
  return { service, world, log, path, ids };
}

test('a sound list is kept whole, and what is not sound is left out by name', async (t) => {
  const { service, world, log, path } = start(t);
  const skill = { marketId: 'm1', name: 'price-list' };
  const material = { kind: 'file', nodeId: 'n1', name: ' Prices ', purpose: null };
  world.answer = {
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

  // The file is checked more strictly, and each complaint is made once.
  const cache = JSON.parse(readFileSync(path, 'utf8'));
  cache.assistants[0].connectorNames.other = 'Other';
  writeFileSync(path, JSON.stringify(cache));
  for (const _ of [1, 2]) {
    const again = await service.read();
    assert.equal(again.kind === 'present' && again.cache.assistants.length, 1);
  }
  assert.deepEqual(log.slice(5), ['skipped cached entry 0 (invalid connectorNames)']);
});

test('a list that cannot be read leaves the last one, and the log says so once', async (t) => {
  const { service, world, log, path, ids } = start(t);
  world.answer = answer(...Array.from({ length: 201 }, (_, id) => ({ ...ENTRY, id: `a${id}` })));
  const full = await service.refresh();
  assert.ok(full.kind === 'updated');
  assert.deepEqual([...full.dropped], [['ws:a200', 'too-many']]);
  assert.equal((await ids()).length, 200);
  assert.deepEqual(log.splice(0), ['skipped entry 200 (more assistants than Desk keeps)']);
  const before = readFileSync(path, 'utf8');
  for (const failure of [500, 502, { assistants: 'none' }]) {
    world.answer = failure;
    assert.equal((await service.refresh()).kind, 'kept');
  }
  assert.equal(readFileSync(path, 'utf8'), before);
  assert.deepEqual(log.splice(0), ['The workspace assistants answered 500; keeping the last list']);
  assert.equal(world.changes, 1);
  world.answer = 403;
  assert.deepEqual(await service.refresh(), { kind: 'updated', count: 0, dropped: new Map() });
  assert.deepEqual(await ids(), []);
  assert.match(log.join(), /no workspace assistants.*the list answers again/);
  await service.refresh();
  assert.equal(world.changes, 2);

  for (const [text, message] of [
    ['{"version":2}', /not one this version reads/],
    ['{"ver', /not JSON/],
  ] as const) {
    writeFileSync(path, text);
    const read = await service.read();
    assert.match(read.kind === 'unreadable' ? read.message : read.kind, message);
  }
});

test('nobody gets the list of somebody else', async (t) => {
  const { service, world, log, path, ids } = start(t);
  await service.refresh();
  world.answer = 'silence';
  const hanging = service.refresh();
  assert.equal(service.refresh(), hanging);
  while (world.requests < 2) await new Promise(setImmediate);
  await service.clearForSignOut();
  assert.equal(existsSync(path), false);

  // The next person does not wait for an answer that was meant for the first.
  world.userId = 'jonas';
  world.answer = answer({ ...ENTRY, id: 'b1' });
  assert.deepEqual(await service.refresh(), { kind: 'updated', count: 1, dropped: new Map() });
  assert.deepEqual(await hanging, { kind: 'kept', message: 'signed out during the read' });
  assert.deepEqual(await ids(), ['ws:b1']);

  // Whatever has ended the session before, and also when the new list cannot be had.
  for (const [change, reason] of [
    [{ userId: 'ann' }, /another user/],
    [{ organizationId: 'org-2' }, /organization changed/],
    [{ slug: 'harbour' }, /workspace changed/],
  ] as const) {
    world.answer = answer(ENTRY);
    await service.refresh();
    Object.assign(world, change, { answer: 500 });
    await service.refresh();
    assert.equal(await ids(), 'absent');
    assert.match(log.join('\n'), reason);
  }
});
