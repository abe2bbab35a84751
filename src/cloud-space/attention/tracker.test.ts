import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AttentionItem, AttentionSnapshot, AttentionState } from '../records.ts';
import { foldAttentionSnapshot } from './fold-snapshot.ts';
import { createCloudSpaceAttentionTracker } from './tracker.ts';

type Response<Value> =
  { readonly kind: 'ok'; readonly value: Value } | { readonly kind: 'offline' | 'signed-out' };

function item(messageId: string, parentId: string | null = null): AttentionItem {
  const message = { id: messageId, channelId: 'c1', parentId };
  return { messageId, channelId: 'c1', message } as AttentionItem;
}

function snapshot(roots: readonly string[], threads: readonly string[] = []): AttentionSnapshot {
  return {
    rootMessageIds: roots,
    unreadByChannel: { c1: roots.length + threads.length },
    threadRootIdsByChannel: threads.length > 0 ? { c1: threads } : {},
  };
}

function state(...ids: readonly string[]): AttentionState {
  return { ...snapshot(ids), total: ids.length, unread: ids.map((id) => item(id)) };
}

/** Creates a tracker. The test settles its requests, which are listed in their order. */
function setUp() {
  const reads: PromiseWithResolvers<Response<AttentionState>>[] = [];
  const marks: PromiseWithResolvers<Response<AttentionSnapshot>>[] = [];
  const badges: number[] = [];
  const next = <Value>(list: PromiseWithResolvers<Value>[]) => {
    const request = Promise.withResolvers<Value>();
    list.push(request);
    return request.promise;
  };
  const tracker = createCloudSpaceAttentionTracker({
    service: {
      attention: () => next(reads),
      markAttentionRead: () => next(marks),
      markAttentionUnread: () => next(marks),
      markThreadAttentionRead: () => next(marks),
    },
    showBadge: (count) => badges.push(count),
    log() {},
  });
  return { tracker, reads, marks, badges };
}

const settled = () => new Promise(setImmediate);

test('computes the unread reminders after a change, and detects missing ones', () => {
  const known = { ...state('a', 'b'), unread: [item('a'), item('b'), item('r1', 'thread')] };
  const cases = [
    [snapshot(['b']), ['a'], ['b'], true],
    [snapshot(['a'], ['thread']), [], ['a', 'r1'], true],
    [snapshot(['b', 'new']), [], ['b'], false],
    [snapshot([], ['other thread']), [], [], false],
  ] as const;
  for (const [counts, justRead, left, complete] of cases) {
    const folded = foldAttentionSnapshot(known, counts, justRead);
    assert.deepEqual(
      folded.attention.unread.map(({ messageId }) => messageId),
      left,
    );
    assert.equal(folded.complete, complete);
  }
});

test('ignores a response that was requested before reminders were marked as read', async () => {
  const { tracker, reads, marks, badges } = setUp();
  const first = tracker.refresh();
  reads[0]?.resolve({ kind: 'ok', value: state('a') });
  await first;
  const second = tracker.refresh();
  const marked = tracker.markRead(['a']);
  marks[0]?.resolve({ kind: 'ok', value: snapshot([]) });
  assert.equal((await marked).kind, 'ok');
  reads[1]?.resolve({ kind: 'ok', value: state('a') });
  await settled();
  reads[2]?.resolve({ kind: 'ok', value: state() });
  await second;
  assert.deepEqual(badges, [1, 0, 0]);
  assert.equal(reads.length, 3);
});

test('combines refreshes during a request into one more, and keeps reminders while offline', async () => {
  const { tracker, reads, badges } = setUp();
  const all = [tracker.refresh(), tracker.refresh(), tracker.refresh()];
  reads[0]?.resolve({ kind: 'ok', value: state('a') });
  await settled();
  reads[1]?.resolve({ kind: 'offline' });
  await Promise.all(all);
  assert.equal(reads.length, 2);
  assert.deepEqual(tracker.current(), state('a'));
  assert.deepEqual(badges, [1]);
});

test('reports a successful mark while offline, but not to the next user', async () => {
  const { tracker, reads, marks, badges } = setUp();
  const marked = tracker.markRead(['a']);
  tracker.clear();
  marks[0]?.resolve({ kind: 'ok', value: snapshot(['b']) });
  assert.equal((await marked).kind, 'ok');
  assert.equal(tracker.current(), null);

  const late = tracker.markRead(['b']);
  const old = tracker.refresh();
  tracker.reset();
  // The service never returns a response that was requested for another user.
  marks[1]?.resolve({ kind: 'signed-out' });
  assert.deepEqual(await late, { kind: 'signed-out' });
  // The next user does not wait for the response to the former one.
  const fresh = tracker.refresh();
  reads[1]?.resolve({ kind: 'ok', value: state('theirs') });
  await fresh;
  reads[0]?.resolve({ kind: 'ok', value: state('old', 'older') });
  await old;
  assert.deepEqual(badges, [0, 0, 1]);
});

test('fetches reminders again only after a while, or if the clock was set back', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 10_000_000 });
  const { tracker, reads } = setUp();
  tracker.revalidate();
  reads[0]?.resolve({ kind: 'ok', value: state('a') });
  await settled();
  tracker.revalidate();
  assert.equal(reads.length, 1);
  t.mock.timers.setTime(5_000_000);
  tracker.revalidate();
  assert.equal(reads.length, 2);
});
