import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { createSignal } from '../../common/signal.ts';
import type { GraphicsLevel, LostProcess } from '../../platform/index.ts';
import { createGpuFallback } from './gpu-fallback.ts';
import { parseGpuFallbackState } from './gpu-ladder.ts';

/** Simulates a computer on which the app starts several times. */
function createComputer(t: TestContext) {
  const folder = folderWith(t);
  const path = join(folder, 'gpu-fallback.json');
  function start() {
    const lost = createSignal<[LostProcess]>(assert.ifError);
    let level: GraphicsLevel | undefined;
    let relaunches = 0;
    const fallback = createGpuFallback({
      application: {
        path: () => folder,
        setGraphicsLevel(value) {
          level = value;
        },
        onProcessLost: lost.subscribe,
      },
      quitting: () => false,
      relaunch() {
        relaunches += 1;
      },
      log: () => {},
    });
    fallback.configureGpuFallback();
    fallback.installGpuFallbackWatch();
    return {
      fallback,
      lose: (exitCode = 11, reason = 'crashed') =>
        lost.emit({ type: 'graphics', reason, exitCode }),
      now: () => [level, relaunches],
    };
  }
  const kept = () => (existsSync(path) ? readFileSync(path, 'utf8') : undefined);
  return { folder, path, start, kept };
}

test('disables graphics step by step if they fail before the first page is visible', (t) => {
  const { start, kept } = createComputer(t);
  const first = start();
  first.lose(34);
  first.lose(9, 'killed');
  assert.deepEqual([first.now(), kept()], [['default', 0], undefined]);
  first.lose();
  first.lose();
  assert.deepEqual(first.now(), ['sandbox-disabled', 1]);
  assert.equal(kept(), '{"level":"sandbox-disabled","failures":0,"stableLaunches":0}');

  const second = start();
  second.lose();
  const last = start();
  last.lose();
  assert.deepEqual(
    [second.now(), last.now()],
    [
      ['gpu-disabled', 1],
      ['gpu-disabled', 0],
    ],
  );
  assert.equal(kept(), '{"level":"gpu-disabled","failures":1,"stableLaunches":0}');
});

test('does not restart if the new graphics level cannot be saved', (t) => {
  const { start, path } = createComputer(t);
  const app = start();
  // The state cannot be saved, because a folder has its name.
  mkdirSync(path);
  app.lose();
  assert.deepEqual(app.now(), ['sandbox-disabled', 0]);
});

test('allows three later graphics failures, and tries the level before after twenty stable launches', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { start, kept } = createComputer(t);
  for (const level of ['default', 'default', 'sandbox-disabled']) {
    const app = start();
    app.fallback.markHarnessRendered();
    app.lose();
    assert.deepEqual(app.now(), [level, 0]);
  }
  const unsteady = start();
  unsteady.fallback.markHarnessRendered();
  unsteady.lose();
  t.mock.timers.tick(60_000);
  assert.equal(kept(), '{"level":"sandbox-disabled","failures":1,"stableLaunches":0}');
  for (let launch = 0; launch < 20; launch += 1) {
    assert.match(String(kept()), /sandbox-disabled/);
    start().fallback.markHarnessRendered();
    t.mock.timers.tick(60_000);
  }
  assert.equal(kept(), '{"level":"default","failures":0,"stableLaunches":0}');
});

test('treats a page that crashes again after a reload as one that was never visible', (t) => {
  const { fallback, now } = createComputer(t).start();
  fallback.markHarnessRendered();
  assert.equal(fallback.respondToGpuFallbackSignal('renderer native crash', true), true);
  assert.deepEqual(now(), ['sandbox-disabled', 1]);
});

test('ignores an invalid saved state', () => {
  const first = { level: 'default', failures: 0, stableLaunches: 0 };
  assert.deepEqual(['', '[]', '{"level":"moon","failures":2}'].map(parseGpuFallbackState), [
    first,
    first,
    first,
  ]);
  const odd = '{"level":"gpu-disabled","failures":-1,"stableLaunches":"4"}';
  assert.deepEqual(parseGpuFallbackState(odd), { ...first, level: 'gpu-disabled' });
});
