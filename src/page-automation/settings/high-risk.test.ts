import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HighRiskConfirmations } from './high-risk-confirmations.ts';
import {
  describeHighRiskDecision,
  type HighRiskFacts,
  judgeHighRisk,
} from './high-risk-judgement.ts';
import { DEFAULT_HIGH_RISK_SETTINGS, type HighRiskSettings } from './high-risk-settings.ts';
import { createHighRiskSettingsStore } from './high-risk-settings-store.ts';
import { createTestSettings } from './test-settings.ts';

test('stores the settings of the user, all or some of them', async (t) => {
  const { options, lines, signIn } = createTestSettings(t);
  const store = createHighRiskSettingsStore(options);
  assert.deepEqual(await store.get(), DEFAULT_HIGH_RISK_SETTINGS);
  const changed = await store.put({ keywords: ['Pay', ' ｐａｙ　 now ', 'pay'] });
  assert.deepEqual(changed, {
    ok: true,
    settings: { ...DEFAULT_HIGH_RISK_SETTINGS, keywords: ['Pay', 'pay now'] },
  });
  await store.put({ confirm: false });
  assert.deepEqual((await store.get()).keywords, ['Pay', 'pay now']);

  for (const patch of [
    undefined,
    {},
    { confirm: undefined },
    { confirm: false, other: 1 },
    { keywords: ['ok', ' '] },
    { keywords: ['😀'.repeat(33)] },
    { keywords: Array(101).fill('same') },
  ]) {
    assert.deepEqual(await store.put(patch), { ok: false, code: 'invalid-settings' });
  }
  signIn(undefined);
  assert.deepEqual(await store.get(), DEFAULT_HIGH_RISK_SETTINGS);
  assert.deepEqual(lines, [
    'high-risk settings in effect; confirm=on formSubmitOnOperate=on keywords=8',
    'high-risk settings in effect; confirm=on formSubmitOnOperate=on keywords=2',
    'high-risk settings in effect; confirm=off formSubmitOnOperate=on keywords=2',
    'high-risk settings in effect; confirm=on formSubmitOnOperate=on keywords=8 owner=signed-out',
  ]);
});

test('lists the reasons why an action is high-risk', () => {
  const plain: HighRiskFacts = { action: 'click', names: [], submitsForm: false, declared: false };
  const everything = { ...plain, names: ['确认付款'], submitsForm: true, declared: true };
  const cases: readonly (readonly [
    facts: HighRiskFacts,
    settings: Partial<HighRiskSettings>,
    decision: string,
  ])[] = [
    [plain, {}, 'result=allow reasons=no-form-submit,no-keyword tier=unlisted'],
    [everything, {}, 'result=confirm reasons=form-submit,keyword,declared tier=unlisted'],
    [everything, { confirm: false }, 'result=allow reasons=confirm-off tier=unlisted'],
    [
      { ...plain, submitsForm: true, tier: 'operate' },
      { confirmFormSubmitOnOperate: false },
      'result=allow reasons=form-submit-allowed-on-operate,no-keyword tier=operate',
    ],
    [
      { ...plain, submitsForm: true },
      { confirmFormSubmitOnOperate: false },
      'result=confirm reasons=form-submit tier=unlisted',
    ],
    [
      { ...plain, names: ['', 'ＰＡＹ now'] },
      { keywords: ['Pay'] },
      'result=confirm reasons=keyword tier=unlisted',
    ],
    [
      { ...plain, names: ['Read'] },
      { keywords: ['\u200b'] },
      'result=allow reasons=no-form-submit,no-keyword tier=unlisted',
    ],
    [{ ...plain, names: ['删 除'] }, {}, 'result=confirm reasons=keyword tier=unlisted'],
    [{ ...plain, names: ['付\u200b款'] }, {}, 'result=confirm reasons=keyword tier=unlisted'],
  ];
  for (const [facts, changes, decision] of cases) {
    const settings = { ...DEFAULT_HIGH_RISK_SETTINGS, ...changes };
    const reasons = judgeHighRisk(settings, facts);
    assert.equal(describeHighRiskDecision(settings, facts, reasons), `action=click ${decision}`);
  }
  // The name contains both words. The first one in the settings is the reason.
  assert.deepEqual(judgeHighRisk(DEFAULT_HIGH_RISK_SETTINGS, { ...plain, names: ['确认付款'] }), [
    { kind: 'keyword', keyword: '付款' },
  ]);
});

test('accepts a confirmation once, before it expires, and only for its own action', (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const confirmations = new HighRiskConfirmations();
  const subject = { sessionId: 's1', action: 'click', host: 'shop.test', target: 'e5' };
  const ask = (sessionId = 's1') =>
    confirmations.issue({ ...subject, sessionId }, { role: 'button', name: 'Pay' }, [], 'Pays.').id;

  const id = ask();
  for (const other of [
    { ...subject, target: 'e6' },
    { ...subject, host: 'other.test' },
    { ...subject, sessionId: 's2' },
  ]) {
    assert.equal(confirmations.consume(id, other), false);
  }
  assert.deepEqual(
    [1, 2].map(() => confirmations.consume(id, subject)),
    [true, false],
  );

  const late = ask();
  t.mock.timers.tick(15 * 60_000);
  assert.equal(confirmations.consume(late, subject), false);

  const elsewhere = ask('s2');
  const open = Array.from({ length: 17 }, () => ask());
  assert.deepEqual(
    [open[0], open[1], open[16]].map((one) => confirmations.consume(one, subject)),
    [false, true, true],
  );
  confirmations.forget('s1');
  assert.equal(confirmations.consume(open[2], subject), false);
  assert.equal(confirmations.consume(elsewhere, { ...subject, sessionId: 's2' }), true);
});
