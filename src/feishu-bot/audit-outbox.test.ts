import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { folderWith } from '../../tests/support/folder.ts';
import { createFeishuAuditOutbox } from './audit-outbox.ts';
import { parseAuditEvent } from './rpc/audit-event.ts';
import { createAuditEvent, createTestSession } from './test-session.ts';

type Answer = number | object | 'hangs';
const TAKEN = { accepted: [], duplicates: [], rejected: [] };

const events = (count: number) =>
  Array.from({ length: count }, () => parseAuditEvent(createAuditEvent()));

/** Time passes only when the test says so. */
function begin(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const path = join(folderWith(t), 'data', 'outbox.json');
  const person = createTestSession();
  const lines: string[] = [];
  const uploads: number[] = [];
  const answers: Answer[] = [];

  function open() {
    const outbox = createFeishuAuditOutbox({
      path,
      session: person.session,
      appOrigin: 'https://app.test',
      async request(url, { body, signal }) {
        assert.equal(url, 'https://app.test/s/juniper/api/desk/im-audit');
        uploads.push(JSON.parse(String(body)).events.length);
        const answer = answers.shift() ?? TAKEN;
        if (answer === 'hangs') {
          await new Promise((_, reject) => signal?.addEventListener('abort', reject));
        }
        const status = typeof answer === 'number' ? answer : 200;
        return { status, text: async () => JSON.stringify(answer) };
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
  return { path, person, lines, uploads, answers, open, pass };
}

test('events wait for company, leave in batches, and are sent again ever later', async (t) => {
  const { path, uploads, answers, lines, open, pass } = begin(t);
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

  answers.push(500, 401, 401, { accepted: [] });
  outbox.enqueue(events(1));
  for (const [seconds, sent] of [
    [30, [1]],
    // Many more do not bring it forward now, and the token is renewed once.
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

test('what the server does not want is dropped, and of no member it is told any more', async (t) => {
  const { path, person, uploads, answers, lines, open, pass } = begin(t);
  const outbox = open();
  const rejected = [{ reason: 'late' }, { reason: 'late' }, { reason: 'in words' }];
  answers.push(400, { ...TAKEN, rejected }, 403);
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

  person.change(null);
  assert.equal(outbox.enqueue(events(1)), false);
  person.change('ann@');
  assert.equal(outbox.enqueue(events(1)), false);
  person.change('ann@juniper');
  outbox.enqueue(events(2001));
  await pass(0);
  assert.equal(uploads[0], 100);
  assert.equal(lines.at(-1), 'audit outbox is full; dropped the oldest 1 event(s)');
});

test('events stay with whom they belong to, over a restart and in the middle of an upload', async (t) => {
  const { path, person, uploads, answers, lines, open, pass } = begin(t);
  const first = open();
  first.enqueue(events(5));
  first.stop();
  await pass(60);
  assert.deepEqual(uploads, []);
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).events[0].client_version, '1.2.3');

  // While the file cannot be read, it is not replaced either.
  renameSync(path, `${path}.away`);
  mkdirSync(path);
  const second = open();
  second.enqueue(events(1));
  await pass(0);
  rmdirSync(path);
  renameSync(`${path}.away`, path);
  second.enqueue(events(1));
  answers.push('hangs');
  await pass(0);
  await pass(30);
  assert.deepEqual(uploads.splice(0), [7]);

  person.change('bo@juniper');
  second.enqueue(events(2));
  await pass(0);
  await pass(30);
  assert.deepEqual(uploads.splice(0), [2]);
  assert.equal(lines.at(-1), 'audit outbox cleared (account or organization changed); dropped=7');

  // Behind a locked key store nobody can tell whose the events are: they wait, and cost nothing.
  second.enqueue(events(60));
  second.stop();
  person.change(null);
  const unreadable = t.mock.method(person.session, 'isUnreadable', () => true);
  const locked = open();
  const asked = t.mock.method(person.session, 'getState');
  for (let turn = 0; turn < 5; turn += 1) await pass(1);
  assert.equal(asked.mock.callCount(), 0);
  unreadable.mock.restore();
  person.change('bo@juniper');
  await pass(0);
  assert.deepEqual(uploads.splice(0), [60]);

  locked.enqueue(events(4));
  locked.stop();
  person.change('ann@juniper');
  open();
  assert.equal(lines.at(-1), 'audit outbox from another session dropped; dropped=4');
  assert.equal(existsSync(path), false);
  await pass(60);
  assert.deepEqual(uploads, []);
});

test('keeps waiting events when the server names the user only after sign-in', async (t) => {
  const { person, uploads, open, pass } = begin(t);
  person.change('@juniper');
  const outbox = open();
  outbox.enqueue(events(3));
  person.change('ann@juniper');
  outbox.enqueue(events(1));
  await pass(30);
  assert.deepEqual(uploads, [4]);
});

test('what a busy bot reports in a second is written once or twice', async (t) => {
  const { path, lines, open, pass } = begin(t);
  const outbox = open();
  // Each attempt to save leaves a line.
  mkdirSync(path, { recursive: true });
  for (let call = 0; call < 40; call += 1) {
    outbox.enqueue(events(1));
    await pass(0);
  }
  assert.equal(lines.length, 1);
  await pass(1);
  assert.equal(lines.length, 2);
});
