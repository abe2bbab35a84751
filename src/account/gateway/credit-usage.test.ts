import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createScriptedSession, SIGNED_IN } from '../test-session.ts';
import { createCreditUsageReader, parseCreditUsage } from './credit-usage.ts';
import { createCreditUsageChangeSignal } from './credit-usage-signal.ts';

const USAGE = {
  billing_period: '2030-01',
  next_billing_period_starts_on: '2030-02-31',
  settled_microcredits: 800_000_000,
  user_quota_microcredits: 1_000_000_000,
};

test('derives the level from the whole percentage, and from an exhausted organization', () => {
  const most = Number.MAX_SAFE_INTEGER;
  const cases: readonly (readonly [changes: object, percent: number | null, level: string])[] = [
    [{}, 80, 'warn'],
    [{ settled_microcredits: 799_999_999 }, 79, 'ok'],
    [{ settled_microcredits: most - 1, user_quota_microcredits: most }, 99, 'warn'],
    [{ settled_microcredits: 2_500_000_000 }, 250, 'over'],
    [{ user_quota_microcredits: 0 }, 100, 'over'],
    [{ user_quota_microcredits: null }, null, 'ok'],
    [{ user_quota_microcredits: null, organization_exhausted: true }, null, 'over'],
  ];
  for (const [changes, percent, level] of cases) {
    const usage = parseCreditUsage({ ...USAGE, ...changes });
    assert.ok(usage?.status === 'ok');
    assert.deepEqual([usage.percent, usage.level], [percent, level], JSON.stringify(changes));
  }
  assert.deepEqual(parseCreditUsage(USAGE), {
    status: 'ok',
    billingPeriod: '2030-01',
    resetsOn: '2030-02-31',
    usedCredits: 800,
    quotaCredits: 1000,
    percent: 80,
    level: 'warn',
    quotaIsZero: false,
    organizationExhausted: false,
  });
  for (const changes of [
    { billing_period: '2030-13' },
    { next_billing_period_starts_on: '2030-02-32' },
    { settled_microcredits: 0.5 },
    { settled_microcredits: -1 },
    { user_quota_microcredits: undefined },
    { organization_exhausted: null },
  ]) {
    assert.equal(parseCreditUsage({ ...USAGE, ...changes }), undefined, JSON.stringify(changes));
  }
});

test('shares a request between pages, and reports errors as a result', async () => {
  const log: string[] = [];
  const { session, change } = createScriptedSession(SIGNED_IN);
  let requests = 0;
  let respond: () => Promise<Response>;
  const reader = createCreditUsageReader({
    session,
    gatewayBaseUrl: () => 'https://gateway.test',
    request(url, { headers } = {}) {
      requests += 1;
      assert.deepEqual(
        [url, headers?.authorization],
        ['https://gateway.test/v1/me/usage', 'Bearer token'],
      );
      return respond();
    },
    log: (line) => log.push(line),
  });
  const respondWith = (status: number, body: string) => async () => new Response(body, { status });

  respond = respondWith(200, JSON.stringify(USAGE));
  const both = await Promise.all([reader.read(), reader.read()]);
  assert.deepEqual([both[0].status, both[0] === both[1], requests], ['ok', true, 1]);

  const late = Promise.withResolvers<Awaited<ReturnType<typeof respond>>>();
  const unspent = respondWith(200, JSON.stringify({ ...USAGE, settled_microcredits: 0 }));
  respond = () => (requests === 2 ? late.promise : unspent());
  const former = reader.read();
  change({ status: 'signed-out', reason: 'signed-out' });
  change(SIGNED_IN);
  const current = reader.read();
  late.resolve(await respondWith(503, '')());
  const usage = await Promise.all([former, current]);
  assert.deepEqual(
    usage.map(({ status }) => status),
    ['unavailable', 'ok'],
    'The next user gets a response of their own.',
  );
  log.length = 0;

  const failures = [
    respondWith(401, '{}'),
    respondWith(200, '<h1>Hotel</h1>'),
    respondWith(200, '[]'),
    () => Promise.reject(new TypeError('gone')),
  ];
  for (respond of failures) assert.deepEqual(await reader.read(), { status: 'unavailable' });
  const url = 'https://gateway.test/v1/me/usage';
  assert.deepEqual(log, [
    `[credit-usage] ${url} answered 401`,
    `[credit-usage] ${url} answered a body that is not JSON`,
    `[credit-usage] ${url} answered an unexpected shape`,
    `[credit-usage] could not reach ${url} (TypeError)`,
  ]);
});

test('announces several changes at once, and once more at the end', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let pushes = 0;
  const notify = () => {
    pushes += 1;
  };
  const signal = createCreditUsageChangeSignal({ notify, log: () => {} });
  const after = (notes: number, milliseconds: number) => {
    for (let note = 0; note < notes; note += 1) signal.note();
    t.mock.timers.tick(milliseconds);
    return pushes;
  };
  assert.deepEqual(
    [after(3, 9999), after(0, 1), after(1, 9999), after(0, 1), after(0, 60_000), after(1, 0)],
    [1, 2, 2, 3, 3, 4],
  );
  signal.note();
  signal.dispose();
  assert.equal(after(1, 60_000), 4);
});
