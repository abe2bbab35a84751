import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MyFilesClient } from '../contracts.ts';
import type { MyFileNode, MyFilesListing, MyFilesResult } from '../records.ts';
import { createTestOwner } from '../test-owner.ts';
import type { SavedListing } from './offline-store.ts';
import { createMyFilesService } from './service.ts';

function node(id: string, fields: Partial<MyFileNode> = {}): MyFileNode {
  const times = { createdAt: 'then', updatedAt: 'then' };
  const content = { byteSize: 10, mimeType: null, sha256: id };
  return { id, kind: 'file', parentId: null, name: id, ...content, ...times, ...fields };
}

const listingOf = (...nodes: readonly MyFileNode[]): MyFilesListing => ({
  nodes,
  usage: { usedBytes: 12, quotaBytes: 100, maxFileBytes: 0 },
});

/** Requested listings stay open until the test responds. `events` lists all calls in order. */
function open(saved: SavedListing | null = null) {
  const events: string[] = [];
  const listings: ((writeResult: MyFilesResult<MyFilesListing>) => void)[] = [];
  const { owner, signInAs } = createTestOwner();
  let writeResult: MyFilesResult<never> | undefined;
  const refuse = async () => writeResult ?? { kind: 'failed' as const };
  const client: MyFilesClient = {
    owner,
    call: refuse,
    list: () => new Promise((resolve) => listings.push(resolve)),
    createFolder: refuse,
    update: refuse,
    remove: async () => writeResult ?? { kind: 'ok', value: null },
  };
  const service = createMyFilesService({
    client,
    store: {
      directory: '',
      read: async () => saved,
      save: async (_, { usage }) => void events.push(`saved ${usage.usedBytes}`),
      clear: async () => void events.push('cleared'),
      retainOnly: async ({ userId }) => void events.push(`only ${userId}`),
    },
    push: ({ reason }) => events.push(reason),
    onListing: () => {},
    onRemoved: async (ids, { userId }) => void events.push(`removed ${ids} of ${userId}`),
    endTransfers: async () => void events.push('transfers ended'),
  });
  const arrives = (number: number, ...nodes: readonly MyFileNode[]) =>
    listings[number]?.({ kind: 'ok', value: listingOf(...nodes) });
  return {
    service,
    events,
    arrives,
    fails: (number: number, kind: 'offline' | 'name-conflict') => listings[number]?.({ kind }),
    signIn(userId: string | null) {
      signInAs(userId);
      return service.sessionChanged();
    },
    refuseWrites(kind: 'forbidden' | 'name-conflict') {
      writeResult = { kind };
    },
  };
}

test('returns an older listing to its caller, but keeps the newer one', async () => {
  const { service, arrives, events } = open();
  const [first, second, third] = [service.list(), service.list(), service.list()];
  arrives(1, node('a', { name: 'new' }));
  await second;
  arrives(0, node('a', { name: 'old' }));
  assert.deepEqual(await first, { kind: 'live', listing: listingOf(node('a', { name: 'old' })) });
  assert.deepEqual(await service.file('a'), { kind: 'ok', value: node('a', { name: 'new' }) });

  const saved = node('a', { byteSize: 4, sha256: 'next' });
  service.acceptFile(saved);
  service.acceptFile(node('new'));
  arrives(2, node('a'));
  await third;
  assert.deepEqual(await service.file('a'), { kind: 'ok', value: saved });
  const { nodes } = listingOf(saved, node('new'));
  assert.deepEqual(await service.file('new'), { kind: 'ok', value: nodes[1] });
  assert.deepEqual(events, ['saved 12', 'saved 6', 'changed', 'saved 16', 'changed']);
});

test('returns the saved listing without a connection, if the user is the same', async () => {
  const listing = listingOf(node('a'));
  for (const saved of [{ listing, savedAt: 'then' }, null]) {
    const { service, fails, signIn } = open(saved);
    const pending = [service.list(), service.file('b'), service.list()];
    fails(0, 'offline');
    fails(1, 'offline');
    assert.deepEqual(await pending[0], {
      kind: 'offline',
      ...(saved ?? { listing: null, savedAt: null }),
    });
    assert.deepEqual(await pending[1], { kind: 'offline' });
    await signIn('ann');
    fails(2, 'offline');
    assert.deepEqual(await pending[2], { kind: 'signed-out' });
  }
  const { service, fails, arrives } = open();
  const pending = [service.list(), service.file('folder')];
  fails(0, 'name-conflict');
  arrives(1, node('folder', { kind: 'folder' }));
  assert.deepEqual(await Promise.all(pending), [{ kind: 'failed' }, { kind: 'not-found' }]);
});

test('tells the page about changes, and deletes the copies of everything in a removed folder', async () => {
  const { service, events, arrives, refuseWrites } = open();
  const folder = { kind: 'folder', byteSize: null } as const;
  const pending = service.list();
  arrives(
    0,
    node('deep', { parentId: 'inner' }),
    node('inner', { ...folder, parentId: 'outer' }),
    node('outer', folder),
    node('beside'),
  );
  await pending;
  events.length = 0;
  await service.remove('outer');
  assert.deepEqual(events.splice(0), ['changed', 'removed outer,inner,deep of mei']);

  refuseWrites('name-conflict');
  assert.deepEqual(await service.rename('deep', 'beside'), { kind: 'name-conflict' });
  assert.deepEqual(events, []);
  refuseWrites('forbidden');
  await service.remove('outer');
  assert.deepEqual(events, ['changed']);
});

test('deletes the files of a former user before the next user sees anything', async () => {
  const { service, events, arrives, signIn } = open();
  await signIn('mei');
  const delayed = service.list();
  await signIn('mei');
  await signIn(null);
  assert.deepEqual(await service.remove('a'), { kind: 'signed-out' });
  await signIn('mei');
  arrives(0, node('a'));
  await delayed;
  const change = ['transfers ended', 'cleared', 'session'];
  assert.deepEqual(events.splice(0), ['only mei', 'session', ...change, ...change]);
  const file = service.file('a');
  arrives(1);
  assert.deepEqual(await file, { kind: 'not-found' });

  const second = open();
  await second.signIn(null);
  assert.deepEqual(second.events, ['cleared', 'session']);
});

test('keeps uploads and listings when the server names the user only after sign-in', async () => {
  const { events, signIn } = open();
  await signIn('');
  events.splice(0);
  await signIn('mei');
  assert.deepEqual(events, ['changed']);
});
