import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { ConnectorController, ConnectorStatus } from '../mcp/controller.ts';
import { createConnectorPolling } from './polling.ts';

/** Creates connectors whose polls succeed at once. `pass` advances the time. */
function start(t: TestContext, ids: readonly string[], intervalMs: number) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const statuses = new Map<string, ConnectorStatus['kind']>();
  let second = 0;
  let polled: string[] = [];
  let lacksCatalog = false;
  const controllers = ids.map(
    (connectorId) =>
      ({
        connectorId,
        get status() {
          return { kind: statuses.get(connectorId) ?? 'connected' };
        },
        pollTools: async () => void polled.push(`${connectorId} ${second}`),
      }) as ConnectorController,
  );
  const polls = createConnectorPolling({
    intervalMs,
    controllers: () => controllers,
    pollCatalog: async () => void polled.push(`catalog ${second}`),
    lacksCatalog: () => lacksCatalog,
    track: (work) => work,
    log: () => {},
  });
  /** Advances the time, and returns what was polled, each with the second. */
  async function pass(seconds: number) {
    second = 0;
    polled = [];
    while (second < seconds) {
      second += 1;
      t.mock.timers.tick(1000);
      await setImmediate();
    }
    return polled.join(', ');
  }
  const lackCatalog = (lacks: boolean) => {
    lacksCatalog = lacks;
  };
  return { controllers, polls, statuses, pass, lackCatalog };
}

test('spreads the polls over one interval, and polls soon after the computer wakes up', async (t) => {
  const { polls, pass } = start(t, ['a', 'b', 'c'], 240_000);
  polls.spread();
  assert.equal(await pass(300), 'a 60, b 120, c 180, catalog 240, a 300');
  polls.resume();
  assert.equal(await pass(100), 'a 2, catalog 2, b 4, c 6');
  polls.stop();
  polls.spread();
  assert.equal(await pass(500), '');
});

test('polls an unavailable connector soon, then with growing delays', async (t) => {
  const { controllers, polls, statuses, pass } = start(t, ['a'], 240_000);
  const [a] = controllers;
  assert.ok(a);
  polls.spread();
  statuses.set('a', 'unavailable');
  polls.recover(a);
  assert.equal(await pass(230), 'a 5, a 20, a 50, a 110, a 170, a 230');
  statuses.set('a', 'connected');
  assert.equal(await pass(299), 'catalog 10, a 60, catalog 250');
  assert.equal(await pass(1), 'a 1');
});

test('polls a missing catalog soon, then at the normal interval', async (t) => {
  const { polls, pass, lackCatalog } = start(t, [], 240_000);
  lackCatalog(true);
  polls.spread();
  assert.equal(await pass(360), 'catalog 5, catalog 20, catalog 50, catalog 110, catalog 350');
  polls.spread();
  assert.equal(await pass(5), 'catalog 5');
  lackCatalog(false);
  assert.equal(await pass(300), 'catalog 15, catalog 255');
});
