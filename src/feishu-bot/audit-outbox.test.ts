import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { folderWith } from '../../tests/support/folder.ts';
import { createFeishuAuditOutbox } from './audit-outbox.ts';
import { parseAuditEvent } from './rpc/audit-event.ts';
import { createAuditEvent, createTestSession } from './test-session.ts';

/** HTTP status, response body, or no response at all. */
type ScriptedResponse = number | object | 'hangs';
const ACCEPTED = { accepted: [], duplicates: [], rejected: [] };

const events = (count: number) =>
  Array.from({ length: count }, () => parseAuditEvent(createAuditEvent()));

/** Creates outboxes with a simulated clock, which moves only when the test calls `pass`. */
function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const path = join(folderWith(t), 'data', 'outbox.json');
  const user = createTestSession();
  const lines: string[] = [];
  const uploads: number[] = [];
  const responses: ScriptedResponse[] = [];

  function open() {
    const outbox = createFeishuAuditOutbox({
      path,
      session: user.session,
      appOrigin: 'https://app.test',
      async request(url, { body, signal } = {}) {
        assert.equal(url, 'https://app.test/s/juniper/api/desk/im-audit');
        uploads.push(JSON.parse(String(body)).events.length);
        const response = responses.shift() ?? ACCEPTED;
        if (response === 'hangs') {
          await new Promise((_, reject) => signal?.addEventListener('abort', reject));
        }
        const status = typeof response === 'number' ? response : 200;
        return new Response(JSON.stringify(response), { status });
      },
      clientVersion: '1.2.3',
      log: (line) => void lines.push(line.replace('[feishu-bot] ', '')),
    });
    outbox.start();
    return outbox;
  }
  async function pass(seconds: number) {
    t.mock.timers.tick(1000 * seconds);
    for (let turn = 0; turn < 20; turn += 1) await setImmediate();
  }
  return { path, user, lines, uploads, responses, open, pass };
}

test('uploads events in batches, and retries with a growing delay', async (t) => {
  const { path, uploads, responses, lines, open, pass } = setUp(t);
  const outbox = open();
  outbox.enqueue(events(20));
  await pass(29);
  outbox.enqueue(events(29));
  assert.deepEqual(uploads, []);
  await pass(1);
  assert.deepEqual(uploads.splice(0), [49]);
  assert.equal(existsSync(path), false);

  for (let call = 0; call < 3; call += 1) outbox.enqueue(events(20));
  await pass(0);
  assert.deepEqual(uploads.splice(0), [60]);

  responses.push(500, 401, 401, { accepted: [] });
  outbox.enqueue(events(1));
  for (const [seconds, sent] of [
    [30, [1]],
    // More events don't shorten the retry delay. After the 401, the token is renewed once.
    [29, []],
    [1, [100, 100]],
    [59, []],
    [1, [100]],
    [119, []],
    [1, [100]],
    [0, [100]],
    [0, [50]],
  ] as const) {
    if (seconds === 29) outbox.enqueue(events(249));
    await pass(seconds);
    assert.deepEqual(uploads.splice(0), sent, `after ${seconds} s`);
  }
  assert.deepEqual(lines, [
    'audit upload failed (HTTP 500); queued=1 retryInMs=30000',
    'audit upload failed (HTTP 401); queued=250 retryInMs=60000',
    'audit upload failed (unreadable answer); queued=250 retryInMs=120000',
  ]);
});

test('drops events that the server refuses, and uploads none for a user who is not a member', async (t) => {
  const { path, user, uploads, responses, lines, open, pass } = setUp(t);
  const outbox = open();
  const rejected = [{ reason: 'late' }, { reason: 'late' }, { reason: 'in words' }];
  responses.push(400, { ...ACCEPTED, rejected }, 403);
  for (let upload = 0; upload < 3; upload += 1) {
    outbox.enqueue(events(3));
    await pass(30);
  }
  assert.equal(outbox.enqueue(events(50)), true);
  await pass(60);
  assert.deepEqual([uploads.splice(0), existsSync(path)], [[3, 3, 3], false]);
  assert.deepEqual(lines.slice(0, 2), [
    'audit batch refused by Plivex (HTTP 400); dropped=3',
    'audit events rejected by Plivex; count=3 reasons=late,unknown',
  ]);
  assert.match(String(lines[2]), /^audit outbox cleared \(HTTP 403, .*; dropped=3$/);

  user.change(null);
  assert.equal(outbox.enqueue(events(1)), false);
  user.change('ann@');
  assert.equal(outbox.enqueue(events(1)), false);
  user.change('ann@juniper');
  outbox.enqueue(events(2001));
  await pass(0);
  assert.equal(uploads[0], 100);
  assert.equal(lines.at(-1), 'audit outbox is full; dropped the oldest 1 event(s)');
});

test('keeps events for their owner only, across restarts and running uploads', async (t) => {
  const { path, user, uploads, responses, lines, open, pass } = setUp(t);
  const first = open();
  first.enqueue(events(5));
  first.stop();
  await pass(60);
  assert.deepEqual(uploads, []);
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).events[0].client_version, '1.2.3');

  // An unreadable file must not be replaced.
  renameSync(path, `${path}.away`);
  mkdirSync(path);
  const second = open();
  second.enqueue(events(1));
  await pass(0);
  rmdirSync(path);
  renameSync(`${path}.away`, path);
  second.enqueue(events(1));
  responses.push('hangs');
  await pass(0);
  await pass(30);
  assert.deepEqual(uploads.splice(0), [7]);

  user.change('bo@juniper');
  second.enqueue(events(2));
  await pass(0);
  await pass(30);
  assert.deepEqual(uploads.splice(0), [2]);
  assert.equal(lines.at(-1), 'audit outbox cleared (account or organization changed); dropped=7');

  // While the keychain is locked, the session is unknown. The events wait without polling it.
  second.enqueue(events(60));
  second.stop();
  user.change(null);
  const unreadable = t.mock.method(user.session, 'isUnreadable', () => true);
  const locked = open();
  const asked = t.mock.method(user.session, 'getState');
  for (let turn = 0; turn < 5; turn += 1) await pass(1);
  assert.equal(asked.mock.callCount(), 0);
  unreadable.mock.restore();
  user.change('bo@juniper');
  await pass(0);
  assert.deepEqual(uploads.splice(0), [60]);

  locked.enqueue(events(4));
  locked.stop();
  user.change('ann@juniper');
  open();
  assert.equal(lines.at(-1), 'audit outbox from another session dropped; dropped=4');
  assert.equal(existsSync(path), false);
  await pass(60);
  assert.deepEqual(uploads, []);
});

test('keeps waiting events when the server names the user only after sign-in', async (t) => {
  const { user, uploads, open, pass } = setUp(t);
  user.change('@juniper');
  const outbox = open();
  outbox.enqueue(events(3));
  user.change('ann@juniper');
  outbox.enqueue(events(1));
  await pass(30);
  assert.deepEqual(uploads, [4]);
});

test('saves the events of a busy bot at most twice a second', async (t) => {
  const { path, lines, open, pass } = setUp(t);
  const outbox = open();
  // A folder in place of the file makes each attempt to save write a log line.
  mkdirSync(path, { recursive: true });
  for (let call = 0; call < 40; call += 1) {
    outbox.enqueue(events(1));
    await pass(0);
  }
  assert.equal(lines.length, 1);
  await pass(1);
  assert.equal(lines.length, 2);
});
