import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { CatalogOutcome } from './model-catalog.ts';
import { createGatewayStatusService } from './status.ts';

/** Creates the service with these outcomes, one per retry, and a harness without models. */
function start(...outcomes: readonly (CatalogOutcome | undefined)[]) {
  const done: string[] = [];
  const restarted = Promise.withResolvers<void>();
  let pulls = 0;
  let outdated = true;
  const service = createGatewayStatusService({
    gateway: {
      catalogOutcome: () => outcomes[Math.min(pulls, outcomes.length) - 1],
      async refreshCatalog() {
        pulls += 1;
      },
      harnessNeedsRespawn: () => outdated,
    },
    async restartHarness() {
      done.push('restart');
      await restarted.promise;
      outdated = false;
    },
    log: (line) => done.push(line),
  });
  return { service, done, endRestart: restarted.resolve, pulls: () => pulls };
}

test('tells a page whether there are models, or why not', async () => {
  const cases: readonly (readonly [CatalogOutcome | undefined, string])[] = [
    [undefined, 'unavailable broker-down'],
    [{ kind: 'not-pulled' }, 'unavailable broker-down'],
    [{ kind: 'empty' }, 'unavailable no-models'],
    [{ kind: 'not-member' }, 'unavailable not-member'],
    [{ kind: 'refused', status: 403 }, 'unavailable refused'],
    [{ kind: 'unreachable' }, 'unavailable unreachable'],
    [{ kind: 'signed-out' }, 'signed-out'],
  ];
  for (const [outcome, expected] of cases) {
    const { service, done } = start(outcome);
    const { status, restarting } = await service.retry();
    assert.equal(Object.values(status).join(' '), expected);
    assert.deepEqual(service.read(), status);
    await setImmediate();
    assert.deepEqual([restarting, done.includes('restart')], [false, false]);
  }
});

test('responds to a retry that finds models before it restarts the harness, once', async () => {
  const { service, done, endRestart, pulls } = start({ kind: 'ok', modelCount: 2 });
  const both = await Promise.all([service.retry(), service.retry()]);
  assert.equal(both[0], both[1]);
  assert.deepEqual(both[0], { status: { state: 'available' }, restarting: true });
  assert.equal(pulls(), 1);
  assert.equal(done.includes('restart'), false);

  await new Promise((resolve) => setTimeout(resolve, 5));
  assert.equal((await service.retry()).restarting, true);
  endRestart();
  await setImmediate();
  assert.equal((await service.retry()).restarting, false);
  assert.equal(done.filter((what) => what === 'restart').length, 1);
});
