import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HarnessSnapshot } from '../../harness/index.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import {
  buildStartupFailureViewModel,
  classifyRuntimeFailure,
  type StartupFailureCause,
} from './failure-model.ts';
import { createStartupFailure, type FailureActions, runFailureAction } from './startup-failure.ts';

const cause: StartupFailureCause = { kind: 'harness-exit', message: 'gone', logs: ['a'] };

test("recognizes the kind of failure from the harness's reason and output", () => {
  const kindOf = (
    failureReason: HarnessSnapshot['failureReason'],
    line: string,
    changes: Partial<HarnessSnapshot> = {},
  ) =>
    classifyRuntimeFailure({
      phase: 'failed',
      message: 'it failed',
      launchDirectory: undefined,
      url: undefined,
      authToken: undefined,
      pluginFailures: [],
      failureReason,
      logs: ['first', line],
      ...changes,
    }).kind;
  assert.equal(kindOf('harness-exit', 'x'), 'harness-exit');
  assert.equal(kindOf('harness-exit', '[stderr] YAMLException: bad'), 'profile-config');
  assert.equal(kindOf('startup-timeout', '[stderr] YAMLException: bad'), 'startup-timeout');
  assert.equal(kindOf(undefined, 'Package:  cordis:include'), 'profile-config');
  assert.equal(kindOf(undefined, 'x'), 'unknown');

  // Output of other programs says nothing about the profile.
  const evidence = '[stderr] YAMLException: bad';
  const logs = [evidence, '\n[desktop] launch requested (web profile)', '[stderr] gone'];
  assert.equal(kindOf('harness-exit', '', { logs }), 'harness-exit');
  assert.equal(kindOf('harness-exit', '[stderr] [harness-log] YAMLException'), 'harness-exit');
  const wasReady = { url: 'http://127.0.0.1:1', message: 'It stopped.\nYAMLException: bad' };
  assert.equal(kindOf('harness-exit', evidence, wasReady), 'harness-exit');
});

test('shows the end of the log, and a hint if there is one', () => {
  const model = (message: string, kind: StartupFailureCause['kind'] = 'backup-refused') =>
    buildStartupFailureViewModel({
      cause: {
        kind,
        message,
        logs: Array.from({ length: 41 }, (_, index) => `line ${index}`),
      },
      locale: 'en',
      productName: 'Orvane AI',
      retried: false,
    });
  assert.equal(model('what\n\n  why \nwhere').hint, 'why');
  assert.equal(model('what\nwhy').hint, undefined);
  const stopped = (why: string) => model(`It stopped.\nENOSPC: ${why}, watch`, 'harness-exit').hint;
  assert.match(stopped('no space left on device') ?? '', /^The disk is full/);
  assert.equal(stopped('System limit for number of file watchers reached'), undefined);
  const { title, details } = model('x');
  assert.equal(title, "Orvane AI couldn't start");
  assert.deepEqual([details.logTail.length, details.logTail[0]], [40, 'line 1']);
});

function pageWith(changes: Partial<FailureActions> = {}) {
  const core = createTestCoreServices({});
  const { windowContent, wall } = core;
  const shown: (string | undefined)[] = [];
  windowContent.onChanged(() => shown.push(windowContent.top?.slot));
  windowContent.put('sign-in', { name: 'login', query: {} });
  const failure = createStartupFailure(core);
  const act = (action: unknown) =>
    runFailureAction(failure, wall, action, {
      retry: async () => true,
      exportDiagnostics: async ({ kind }) => ({ ok: true, message: `exported ${kind}` }),
      quit() {},
      ...changes,
    });
  return { failure, act, wall, shown };
}

test('closes the failure page when a retry succeeds, and counts it as visible until then', async () => {
  const { failure, act, wall, shown } = pageWith({
    async retry() {
      failure.hide();
      assert.equal(failure.visible, true);
      return true;
    },
  });
  wall.raise();
  failure.show(cause);
  assert.deepEqual(await act('retry'), { ok: true });
  assert.equal(failure.visible, false);
  assert.deepEqual(shown, ['sign-in', 'startup failure', 'sign-in']);
});

test('shows the failure page again when a retry does not help', async () => {
  const { failure, act, shown } = pageWith({
    async retry() {
      failure.hide();
      return false;
    },
  });
  failure.show(cause);
  await act('retry');
  assert.equal(failure.visible, true);
  assert.equal(shown.at(-1), 'startup failure');
});

test('says that a retry has failed, and refuses a second one at the same time', async () => {
  const started = Promise.withResolvers<boolean>();
  const { failure, act } = pageWith({ retry: () => started.promise });
  failure.show(cause);
  assert.equal(failure.model?.retriedNotice, undefined);
  const first = act('retry');
  assert.deepEqual(await act('retry'), { ok: false });
  started.reject(new Error('no port'));
  await first;
  assert.equal(failure.model?.kind, 'unknown');
  assert.equal(failure.model?.retriedNotice, 'Retrying did not fix it.');
});

test('explains the new failure when the page crashes again during a retry', async () => {
  const crash: StartupFailureCause = { ...cause, kind: 'renderer-crash' };
  const { failure, act } = pageWith({ retry: async () => failure.show(crash) });
  failure.show(crash);
  assert.deepEqual(await act('retry'), { ok: true });
  assert.equal(failure.model?.retriedNotice, 'Retrying did not fix it.');
});

test('runs only the offered actions, and only while the page is shown', async () => {
  const done: string[] = [];
  const { failure, act } = pageWith({ quit: () => void done.push('quit') });
  assert.deepEqual(await act('quit'), { ok: false });
  failure.show(cause);
  assert.deepEqual(await act('format'), { ok: false });
  assert.deepEqual(await act('export-diagnostics'), {
    ok: true,
    message: 'exported harness-exit',
  });
  assert.deepEqual(await act('quit'), { ok: true });
  assert.deepEqual(done, ['quit']);
});
