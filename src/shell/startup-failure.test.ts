import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSignInWall } from '../account/index.ts';
import type { HarnessSnapshot } from '../harness/index.ts';
import {
  buildStartupFailureViewModel,
  classifyRuntimeFailure,
  type StartupFailureCause,
  type StartupFailureViewModel,
} from './startup-failure.ts';
import { createStartupFailurePage, type StartupFailurePageHost } from './startup-failure-page.ts';

const cause: StartupFailureCause = { kind: 'harness-exit', message: 'gone', logs: ['a'] };

test('a failed harness is told apart by its reason and by what it printed', () => {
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

  // What others printed says nothing of the profile.
  const evidence = '[stderr] YAMLException: bad';
  const logs = [evidence, '\n[desktop] launch requested (web profile)', '[stderr] gone'];
  assert.equal(kindOf('harness-exit', '', { logs }), 'harness-exit');
  assert.equal(kindOf('harness-exit', '[stderr] [harness-log] YAMLException'), 'harness-exit');
  const wasReady = { url: 'http://127.0.0.1:1', message: 'It stopped.\nYAMLException: bad' };
  assert.equal(kindOf('harness-exit', evidence, wasReady), 'harness-exit');
});

test('the page shows the end of the log, and the reason of a refused backup', () => {
  const model = (message: string) =>
    buildStartupFailureViewModel({
      cause: {
        kind: 'backup-refused',
        message,
        logs: Array.from({ length: 41 }, (_, index) => `line ${index}`),
      },
      locale: 'en',
      productName: 'Orvane AI',
      retried: false,
    });
  assert.equal(model('what\n\n  why \nwhere').hint, 'why');
  assert.equal(model('what\nwhy').hint, undefined);
  const { title, details } = model('x');
  assert.equal(title, "Orvane AI couldn't start");
  assert.deepEqual([details.logTail.length, details.logTail[0]], [40, 'line 1']);
});

function pageWith(changes: Partial<StartupFailurePageHost>) {
  const drawn: StartupFailureViewModel[] = [];
  const done: string[] = [];
  const wall = createSignInWall({ log() {} });
  const page = createStartupFailurePage({
    wall,
    productName: 'Orvane AI',
    locale: () => 'en',
    quitting: () => false,
    render: async (model) => void drawn.push(model),
    restartHarness: async ({ admitted }) => void done.push(`restart admitted=${admitted}`),
    reloadWindow: async () => void done.push('reload'),
    exportDiagnostics: async ({ kind }) => ({ ok: true, message: `exported ${kind}` }),
    runtimeReady: () => true,
    showCurrent: () => done.push('sign-in page'),
    quit: () => done.push('quit'),
    log() {},
    ...changes,
  });
  return { page, wall, drawn, done };
}

test('a retry that works closes the page; behind the wall the sign-in page takes over', async () => {
  const inside = pageWith({});
  await inside.page.show(cause);
  assert.deepEqual(await inside.page.act('retry'), { ok: true });
  assert.equal(inside.page.visible, false);
  assert.deepEqual(inside.done, ['restart admitted=true']);

  const outside = pageWith({});
  outside.wall.raise();
  await outside.page.show(cause);
  await outside.page.act('retry');
  assert.deepEqual(outside.done, ['restart admitted=false', 'sign-in page']);
});

test('a retry that fails again says so, and a second one meanwhile is refused', async () => {
  const started = Promise.withResolvers<void>();
  const { page, drawn } = pageWith({
    restartHarness: () => started.promise,
    runtimeReady: () => false,
  });
  await page.show(cause);
  const first = page.act('retry');
  assert.deepEqual(await page.act('retry'), { ok: false });
  started.reject(new Error('no port'));
  await first;
  assert.deepEqual(
    drawn.map(({ kind, retriedNotice }) => [kind, retriedNotice]),
    [
      ['harness-exit', undefined],
      ['unknown', 'Retrying did not fix it.'],
    ],
  );
  assert.equal(page.visible, true);
});

test('a page that ends again while a retry loads it is explained anew', async () => {
  const crash: StartupFailureCause = { ...cause, kind: 'renderer-crash' };
  const { page } = pageWith({ reloadWindow: async () => void (await page.show(crash)) });
  await page.show(crash);
  assert.deepEqual(await page.act('retry'), { ok: true });
  assert.equal(page.model?.retriedNotice, 'Retrying did not fix it.');
});

test('only the offered actions do anything, and only while the page is shown', async () => {
  const { page, done } = pageWith({});
  assert.deepEqual(await page.act('quit'), { ok: false });
  await page.show(cause);
  assert.deepEqual(await page.act('format'), { ok: false });
  assert.deepEqual(await page.act('export-diagnostics'), {
    ok: true,
    message: 'exported harness-exit',
  });
  assert.deepEqual(await page.act('quit'), { ok: true });
  assert.deepEqual(done, ['quit']);
});
