import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { parseHandoffRequest } from '../../page-automation/index.ts';
import type { ChromeCaller } from '../caller.ts';
import { displayStep } from './display-step.ts';
import { ChromeOperations } from './operations.ts';

const TAB = 7;
const settled = () => new Promise(setImmediate);
const caller = (turn?: number): ChromeCaller => ({
  sessionId: 's',
  automation: false,
  ...(turn !== undefined && { turn }),
});

function createTestOperations(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  t.mock.method(performance, 'now', Date.now);
  const log: string[] = [];
  const done: string[] = [];
  const operations = new ChromeOperations({
    theme: () => 'light',
    locale: () => 'zh',
    reveal() {},
    log: (line) => log.push(line),
  });
  operations.onDone((sessionId) => done.push(sessionId));
  const never = new AbortController().signal;
  return {
    operations,
    log,
    done,
    /** Returns the session as Chrome shows it. */
    state: () => operations.snapshot().sessions[0]?.state,
    begin: (turn?: number, signal = never) =>
      operations.begin(caller(turn), { tool: 'find' }, signal),
    input: (hints = {}) =>
      operations.handleEvent({ kind: 'user-input', tabId: TAB, input: 'key', hints }),
    control: (action: 'pause' | 'resume' | 'stop') =>
      operations.handleEvent({ kind: 'control', sessionId: 's', action }),
    passes: (milliseconds: number) => t.mock.timers.tick(milliseconds),
  };
}

test('pauses the agent when the user uses the page', async (t) => {
  const { operations, state, begin, input, control, passes } = createTestOperations(t);
  const first = await begin(1);
  first.focus(TAB);
  input();
  assert.deepEqual(operations.paused(), [{ sessionId: 's', tabId: TAB, cause: 'user-input' }]);
  // The running call completes. Only the next one waits.
  assert.equal(first.signal.aborted, false);
  first.end({ ok: true });
  let began = false;
  const second = begin(1).then((operation) => {
    began = true;
    return operation;
  });
  await settled();
  assert.equal(began, false);
  control('resume');
  (await second).end({ ok: true });
  assert.equal(operations.snapshot().sessions[0]?.steps.length, 2);

  passes(3000);
  assert.equal(state(), 'idle');
  // A user who has begun to type while the agent was thinking keeps the page.
  input();
  passes(1000);
  const third = begin(1);
  assert.equal(state(), 'paused');
  control('resume');
  (await third).end();
  passes(3000);
  input();
  passes(3000);
  (await begin(1)).end();

  passes(3000);
  assert.equal(state(), 'idle');
  passes(10 * 60_000);
  assert.equal(state(), undefined);
});

test('input of the agent, and clicks on the overlay, do not pause the session', async (t) => {
  const { operations, log, state, begin, input, control, passes } = createTestOperations(t);
  (await begin(1)).focus(TAB);
  const { promise, resolve } = Promise.withResolvers<void>();
  const pressing = operations.agentInput(TAB, () => promise);
  input();
  resolve();
  await pressing;
  passes(500);
  for (let count = 0; count < 20; count += 1) input();
  assert.equal(state(), 'running');
  assert.equal(log.filter((line) => line.includes('agent-input')).length, 1);
  passes(200);
  input({ ownPress: true });
  assert.equal(state(), 'running');

  // After 20 seconds, a command that hangs no longer hides the user's input.
  void operations.agentInput(TAB, () => new Promise(() => {}));
  passes(20_000);
  input();
  assert.equal(state(), 'paused');
  control('resume');
  input();
  assert.equal(state(), 'running');
});

test('"stop" ends only the current turn', async (t) => {
  const { operations, done, begin, control } = createTestOperations(t);
  const running = await begin(1);
  control('pause');
  const waiting = assert.rejects(begin(1), { code: 'user-stopped' });
  control('stop');
  await waiting;
  assert.equal(running.signal.aborted, true);
  running.end();
  await assert.rejects(begin(1), { code: 'user-stopped' });
  assert.deepEqual(operations.snapshot().sessions, []);
  assert.deepEqual(done, ['s']);

  const next = await begin(2);
  assert.equal(next.signal.aborted, false);
  operations.reclaim('s');
  assert.equal(Object(next.stopError).code, 'user-reclaimed');
  operations.turnEnded('s', 1);
  await assert.rejects(begin(2), { code: 'user-reclaimed' });
  operations.turnEnded('s', 2);
  (await begin()).end();
});

test('a hand-off lasts until the user continues or the caller cancels', async (t) => {
  const { operations, state, begin, control, passes } = createTestOperations(t);
  const request = parseHandoffRequest('login', ` ${'x'.repeat(400)}`);
  assert.ok(request);
  assert.equal(request.details?.length, 300);
  const call = await begin(1);
  const resumed = operations.handoff('s', request, call.signal);
  passes(60 * 60_000);
  assert.equal(operations.paused()[0]?.reason, 'login');
  control('resume');
  await resumed;

  const caller = new AbortController();
  const cancelled = assert.rejects(operations.handoff('s', request, caller.signal), {
    code: 'cancelled',
  });
  caller.abort();
  await cancelled;
  assert.equal(state(), 'running');
  const stopped = assert.rejects(operations.handoff('s', request, call.signal), {
    code: 'user-stopped',
  });
  control('stop');
  await stopped;
});

test('the user’s next message ends a pause, and waiting calls fail when Chrome disconnects', async (t) => {
  const { operations, begin, control } = createTestOperations(t);
  (await begin(1)).end();
  control('pause');
  const next = await begin(2);
  control('pause');
  const lost = assert.rejects(begin(2), { message: 'gone' });
  operations.disconnected(() => new Error('gone'));
  await lost;
  assert.deepEqual(operations.snapshot().sessions, []);
  next.end();
});

test('a call that outlives its turn does not change the next one', async (t) => {
  const { operations, done, state, begin, passes } = createTestOperations(t);
  const late = await begin(1);
  operations.turnEnded('s', 1);
  const next = await begin(2);
  late.end({ ok: true });
  passes(11 * 60_000);
  assert.equal(state(), 'running');
  assert.deepEqual(done, ['s']);
  next.end();
});

test('describes a tool call in a few words, without parts of an address that may be secret', () => {
  const cases = [
    ['navigate', { url: 'https://shop.test:8443/a?token=x#y' }, 'shop.test:8443/a'],
    ['navigate', { url: 'https://shop.test/' }, 'shop.test'],
    ['computer', { action: 'left_click', coordinate: [10.4, 20.6] }, 'left_click (10, 21)'],
    ['computer', { action: 'type', ref: 'e5' }, 'type e5'],
    ['find', { query: ` ${'a'.repeat(200)}` }, `${'a'.repeat(159)}…`],
    ['constructor', { ref: 'e5' }, undefined],
  ] as const;
  for (const [tool, values, target] of cases) {
    assert.equal(displayStep(tool, values).target, target);
  }
  assert.deepEqual(displayStep('read_table', { offset: 100, limit: 20 }).rows, {
    first: 101,
    last: 120,
  });
  assert.equal(displayStep('read_table', { limit: 201 }).rows, undefined);
});
