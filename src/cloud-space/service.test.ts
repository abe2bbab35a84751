import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createCloudSpaceService } from './service.ts';
import { createScriptedServer } from './test-server.ts';

const OVERVIEW: Readonly<Record<string, object>> = {
  'GET /api/workspace': { kind: 'ok', name: 'Juniper' },
  'GET /channels': {
    channels: [
      { id: 'c1', name: 'general', memberIds: ['mei', 'gone', 'helper'] },
      { id: 'c2', name: 'secret', hidden: true },
    ],
  },
  'GET /members': {
    members: [
      { id: 'mei', name: 'Mei' },
      { id: 'helper', name: 'A person' },
    ],
  },
  'GET /agents': { agents: [{ id: 'helper' }] },
};

test('fetches the channels with their members, or returns the reason of the failure', async () => {
  const complete = createScriptedServer((call) => [200, OVERVIEW[call]]);
  assert.deepEqual(await createCloudSpaceService(complete.access).overview(), {
    kind: 'ok',
    value: {
      organizationName: 'Juniper',
      selfId: 'ann',
      channels: [
        {
          id: 'c1',
          name: 'general',
          topic: '',
          members: [
            { id: 'mei', kind: 'human', name: 'Mei' },
            { id: 'helper', kind: 'human', name: 'A person' },
          ],
        },
      ],
    },
  });

  const cases = [
    [{ 'GET /channels': [404], 'GET /members': 'no connection' }, 'offline'],
    [{ 'GET /agents': [403] }, 'failed'],
    [{ 'GET /agents': [428], 'GET /channels': [500] }, 'profile-incomplete'],
  ] as const;
  for (const [faults, kind] of cases) {
    const fault = new Map<string, readonly [number] | 'no connection'>(Object.entries(faults));
    const broken = createScriptedServer((call) => fault.get(call) ?? [200, OVERVIEW[call]], {
      workspaceName: 'Juniper',
    });
    const result = await createCloudSpaceService(broken.access).overview();
    assert.deepEqual(result, { kind, organizationName: 'Juniper' });
    assert.ok(!broken.requests.some((call) => call.includes('/api/workspace')));
  }
});

test('fetches pages of reminders until all unread ones are loaded', async () => {
  const item = (id: string, readAt: string | null = null) => ({
    readAt,
    message: { id, channelId: 'c1', text: '', timestamp: 't' },
  });
  const pages = [
    { mentions: [item('a'), item('seen', 'yesterday')], nextCursor: 'p2' },
    { mentions: [item('b')], nextCursor: 'p3' },
  ];
  const server = createScriptedServer((call) => [
    200,
    call === 'GET /attention'
      ? { message: { unreadMessageIds: ['a', 'b'], unreadByChannel: { c1: 2 } } }
      : pages.shift(),
  ]);
  const state = await createCloudSpaceService(server.access).attention();
  assert.deepEqual(state.kind === 'ok' && state.value.unread.map(({ messageId }) => messageId), [
    'a',
    'b',
  ]);
  assert.deepEqual(server.requests, [
    'GET /attention',
    'GET /attention/feed?status=unread&limit=200',
    'GET /attention/feed?status=unread&limit=200&cursor=p2',
  ]);
});

test('accepts a full page of the longest reminders or replies', async () => {
  const message = (id: string, parentId: string | null) => ({
    id,
    channelId: 'c1',
    parentId,
    text: '长'.repeat(50_000),
    quotedText: '长'.repeat(50_000),
    timestamp: 't',
  });
  const ids = Array.from({ length: 200 }, (_, index) => String(index));
  const server = createScriptedServer((call) => [
    200,
    call.endsWith('/thread')
      ? { root: message('root', null), replies: ids.map((id) => message(id, 'root')) }
      : { mentions: ids.map((id) => ({ message: message(id, null) })) },
  ]);
  const service = createCloudSpaceService(server.access);
  const feed = await service.attentionFeed('unread');
  assert.equal(feed.kind === 'ok' && feed.value.items.length, 200);
  const thread = await service.thread('root');
  assert.equal(thread.kind === 'ok' && thread.value.replies.length, 200);
});

test('rejects a response that is not about the request', async () => {
  const stored = { id: 'm', channelId: 'c1', text: 'hi', timestamp: 't', parentId: 'root' };
  const server = createScriptedServer(() => [201, stored]);
  const service = createCloudSpaceService(server.access);
  const message = { channelId: 'c1', text: 'hi' };
  assert.equal((await service.send({ ...message, parentId: 'root' })).kind, 'ok');
  assert.equal((await service.send(message)).kind, 'failed');
  assert.equal((await service.messagesAround('c1', 'm')).kind, 'failed');
  assert.equal((await service.updateTask('c1', 't', { laneId: 'l' })).kind, 'failed');
  // In a URL, ".." would change the path.
  assert.equal((await service.thread('..')).kind, 'not-found');
  assert.ok(!server.requests.some((call) => call.includes('thread')));
});

test('drops responses that were requested for another user or workspace', async () => {
  const server = createScriptedServer(() => new Promise(() => {}));
  const service = createCloudSpaceService(server.access);
  const before = service.reactions('c1');
  server.moveTo('birch');
  assert.deepEqual(await before, { kind: 'signed-out' });
  server.moveTo(undefined);
  assert.equal(service.webUrl(), null);

  server.moveTo('juniper');
  const meanwhile = service.reactions('c1');
  server.beginSignOut();
  assert.deepEqual(await meanwhile, { kind: 'signed-out' });
  assert.deepEqual(await service.reactions('c1'), { kind: 'signed-out' });
});
