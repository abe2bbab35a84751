import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { folderWith } from '../../../tests/support/folder.ts';
import { createSignal } from '../../common/signal.ts';
import type { HarnessSnapshot } from '../../harness/index.ts';
import type { Cancellable, LostProcess } from '../../platform/index.ts';
import { attachDiagnostics } from './crash-capture.ts';
import type { CrashReport } from './crash-report.ts';
import { DesktopService } from './desktop-service.ts';

function setUp(t: TestContext) {
  const stateDir = folderWith(t);
  const outbox = join(stateDir, 'outbox');
  const logPath = join(stateDir, 'harness.log');
  const create = () =>
    new DesktopService({ stateDir, logPath, version: '1.4.0', platform: 'win32', arch: 'x64' });
  const reports = () =>
    readdirSync(outbox)
      .map((name): CrashReport => JSON.parse(readFileSync(join(outbox, name), 'utf8')))
      .toSorted((a, b) => a.sequence - b.sequence);
  return { stateDir, outbox, logPath, create, reports };
}

test('keeps the latest fifty crash records, each with the end of the log, and no other file changes', (t) => {
  const { outbox, logPath, create, reports } = setUp(t);
  const service = create();
  const unreadable = join(outbox, `${randomUUID()}.json`);
  writeFileSync(unreadable, 'half a rec');
  const folder = join(outbox, `${randomUUID()}.json`);
  mkdirSync(folder);
  writeFileSync(join(outbox, 'notes.json'), '{}');
  const twice = randomUUID();
  for (const id of [twice, twice]) service.capture('gpu-crash', 'first', id);
  assert.equal(readdirSync(outbox).length, 4);

  const lines = Array.from({ length: 150 }, (_, index) => `line ${index}`);
  writeFileSync(logPath, `${[...lines, `password=hush ${'x'.repeat(2500)}`].join('\r\n')}\n`);
  for (let count = 0; count < 50; count += 1) service.capture('gpu-crash', `token=hush ${count}`);
  assert.equal(existsSync(unreadable), false);
  rmdirSync(folder);
  const notes = join(outbox, 'notes.json');
  assert.ok(existsSync(notes));
  writeFileSync(notes, '{"sequence":-1}');
  const [, oldest, ...others] = reports();
  assert.equal(others.length, 49);
  assert.deepEqual([oldest?.sequence, oldest?.message], [1, 'token=[REDACTED] 0']);
  const { installationId, ...latest } = others.at(-1) ?? assert.fail();
  assert.deepEqual([latest.sequence, latest.platform, latest.version], [50, 'windows', '1.4.0']);
  assert.deepEqual(
    [latest.lines.length, latest.lines[0], latest.logStatus],
    [100, 'line 51', 'truncated'],
  );
  assert.equal(latest.lines.at(-1)?.length, 2000);
  assert.doesNotMatch(String(latest.lines.at(-1)), /hush/);

  const next = create();
  next.capture('gpu-crash', 'next start');
  assert.equal(reports().at(-1)?.installationId, installationId);
});

test('keeps no crash records if the installation is unknown', (t) => {
  const { stateDir, create } = setUp(t);
  create();
  writeFileSync(join(stateDir, 'installation.json'), '{"id":"mine"}');
  assert.throws(create, /Invalid installation ID/);
});

test('records unexpected ends, and nothing for a session that ends normally', async (t) => {
  const { stateDir, create, reports } = setUp(t);
  const lost = createSignal<[LostProcess]>(assert.ifError);
  const quit = createSignal<[Cancellable]>(assert.ifError);
  const processEvents = new EventEmitter();
  const flushed = new EventEmitter();
  const capture = attachDiagnostics({
    application: { onProcessLost: lost.subscribe, onQuitRequested: quit.subscribe },
    service: create(),
    processEvents,
    onError: assert.ifError,
  });
  const marker = join(stateDir, 'session.json');
  const { eventId } = JSON.parse(readFileSync(marker, 'utf8'));

  const page = { type: 'page', exitCode: 11, address: 'http://127.0.0.1:4/?token=1' } as const;
  lost.emit({ ...page, reason: 'crashed', guest: false });
  lost.emit({ ...page, reason: 'crashed', guest: true });
  lost.emit({ ...page, reason: 'killed', guest: false });
  lost.emit({ type: 'graphics', reason: 'crashed', exitCode: 34 });
  for (const message of ['first', 'second']) {
    processEvents.emit(
      'uncaughtExceptionMonitor',
      Object.assign(new Error(message), { stack: message }),
    );
  }

  type Phase = readonly [
    HarnessSnapshot['phase'],
    attempt: number,
    HarnessSnapshot['failureReason']?,
  ];
  const phases: readonly Phase[] = [
    ['starting', 1],
    ['failed', 1, 'harness-exit'],
    ['failed', 1, 'harness-exit'],
    ['starting', 2],
    ['ready', 2],
    ['failed', 2, 'harness-exit'],
    ['failed', 3],
    ['starting', 4],
    ['ready', 4],
    ['idle', 4],
    ['failed', 4, 'backup-refused'],
  ];
  for (const [phase, attempt, failureReason] of phases) {
    const message = `attempt ${attempt}`;
    const snapshot = { phase, message, failureReason } as HarnessSnapshot;
    const flushLog = async () => void (await once(flushed, 'end'));
    capture.runtimeChanged(snapshot, flushLog, attempt);
  }
  assert.equal(reports().length, 4);
  flushed.emit('end');
  await turn();

  assert.deepEqual(
    reports().map(({ kind, message }) => `${kind}: ${message}`),
    [
      'renderer-crash: reason=crashed exitCode=11 url=http://127.0.0.1:4/',
      'renderer-crash: reason=crashed exitCode=11 source=sidebar-browser host=127.0.0.1',
      'gpu-crash: reason=crashed exitCode=34',
      'main-crash: first',
      'startup-failure: attempt 1',
      'harness-crash: attempt 2',
      'startup-failure: attempt 3',
      'startup-failure: attempt 4',
    ],
  );
  assert.equal(reports()[3]?.eventId, eventId);
  quit.emit({ preventDefault() {} });
  assert.equal(existsSync(marker), false);
});
