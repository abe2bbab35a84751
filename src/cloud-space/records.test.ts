import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  downloadRequestOf,
  messageIdsOf,
  navigationOf,
  sendRequestOf,
  taskPatchOf,
} from './page-arguments.ts';
import {
  mentionsOf,
  messageOf,
  rootMessagesOf,
  snapshotOf,
  taskPageOf,
  threadPageOf,
} from './parse-responses.ts';

const message = (id: string, more: object = {}) => ({
  id,
  channelId: 'c1',
  text: '',
  timestamp: '2027-01-01T00:00:00Z',
  ...more,
});

test('leaves out invalid parts of a response and keeps the order of the rest', () => {
  const text = '@梅 @李';
  const at = (id: string, start: number, end: number) => ({
    kind: 'human',
    id,
    displayName: id,
    start,
    end,
  });
  const mentions = [at('b', 3, 5), at('a', 0, 2), at('late', 0, 3), at('beyond', 3, 6)];
  assert.deepEqual(
    mentionsOf(mentions, text).map(({ id }) => id),
    ['a', 'b'],
  );

  assert.equal(messageOf(message('m', { text: 7 })), null);
  assert.equal(messageOf(message('m', { authorKind: 'robot' }))?.authorKind, 'human');
  const listed = [message('new'), message('elsewhere', { channelId: 'c2' }), {}, message('old')];
  assert.deepEqual(
    rootMessagesOf({ messages: listed }, 'c1')?.map(({ id }) => id),
    ['old', 'new'],
  );
  assert.equal(rootMessagesOf({ messages: {} }, 'c1'), null);

  const replies = [message('r1', { parentId: 'm' }), message('r2', { parentId: 'other' })];
  const thread = threadPageOf({ root: message('m'), replies }, 'm');
  assert.deepEqual(
    thread?.replies.map(({ id }) => id),
    ['r1'],
  );
  assert.equal(threadPageOf({ root: message('n'), replies }, 'm'), null);

  const unreadByChannel = JSON.parse('{"c1":2,"c2":0,"c3":-1,"c4":1.5,"c5":"3","__proto__":4}');
  const snapshot = snapshotOf({ message: { unreadMessageIds: ['a', 'a', ''], unreadByChannel } });
  assert.deepEqual(snapshot?.rootMessageIds, ['a']);
  assert.deepEqual(Object.entries(snapshot?.unreadByChannel ?? {}), [
    ['c1', 2],
    ['__proto__', 4],
  ]);
});

test('rejects a page of tasks if any part of it is invalid', () => {
  const task = { id: 't', channelId: 'c1', title: '', laneId: 'l', displayNo: 0 };
  const page = { tasks: [task], lanes: [{ id: 'l', name: '' }] };
  assert.equal(taskPageOf(page, 'c1')?.tasks[0]?.displayNo, null);
  const counts = { doing: 1, review: 1, done: 1, cancelled: 1, total: 5 };
  const stranger = { ...task, participants: [{ kind: 'human', id: 'p', role: 'owner' }] };
  for (const broken of [
    { ...page, tasks: [task, stranger] },
    { ...page, lanes: [{ id: 'l' }] },
    { ...page, counts },
  ]) {
    assert.equal(taskPageOf(broken, 'c1'), null);
  }
});

test('checks the arguments of page requests and explains what is wrong', () => {
  const plain = { channelId: 'c1', text: 'hello' };
  const people = (count: number) =>
    Array.from({ length: count }, () => ({ kind: 'human', id: 'p' }));
  assert.deepEqual(sendRequestOf({ ...plain, mentions: null, attachmentIds: null }), plain);
  assert.deepEqual(sendRequestOf({ channelId: 'c1', text: ' ', attachmentIds: ['a'] }), {
    channelId: 'c1',
    text: ' ',
    attachmentIds: ['a'],
  });
  assert.deepEqual(sendRequestOf({ ...plain, taskMode: true }).collaborators, []);

  const refused: readonly (readonly [request: unknown, message: string])[] = [
    [null, 'Message is required.'],
    [{ ...plain, text: ' ' }, 'Message text is required.'],
    [{ ...plain, attachmentIds: Array(11).fill('a') }, 'Attachments are invalid.'],
    [{ ...plain, mentions: [{ kind: 'human', id: 'p', displayName: ' ' }] }, 'Mention is invalid.'],
    [{ ...plain, taskMode: null }, 'Task mode is invalid.'],
    [{ ...plain, taskMode: true, quotedMessageId: 'm' }, 'Task must be a new text root.'],
    [{ ...plain, collaborators: [] }, 'Collaborators are invalid.'],
    [{ ...plain, taskMode: true, collaborators: people(51) }, 'Collaborators are invalid.'],
  ];
  for (const [request, message] of refused) {
    assert.throws(() => sendRequestOf(request), { message });
  }
  assert.deepEqual(taskPatchOf({ participants: [] }), { participants: [] });
  assert.throws(() => taskPatchOf({}), { message: 'Task patch is empty.' });
  assert.deepEqual(messageIdsOf(['a', 'b', 'a']), ['a', 'b']);
  for (const ids of [[], Array(1001).fill('a'), null]) {
    assert.throws(() => messageIdsOf(ids), { message: 'Message ids are required.' });
  }
  const place = { channelId: 'c1', messageId: 'm1' };
  assert.deepEqual(navigationOf({ ...place, rootId: null, more: 1 }), place);
  assert.throws(() => navigationOf({ ...place, rootId: '' }), {
    message: 'Thread root id is required.',
  });
  assert.throws(() => downloadRequestOf({ workspaceId: '../a', attachments: [] }), {
    message: 'Workspace id is invalid.',
  });
});
