import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createSignal } from '../../common/signal.ts';
import type { ChromeConfirmQuestion } from '../confirmation.ts';
import { ChromeConfirmBroker } from './confirm-broker.ts';
import { createChromeConfirmNotifier } from './confirm-notifier.ts';

const QUESTION: ChromeConfirmQuestion = {
  kind: 'high-risk',
  sessionId: 's',
  tabId: 1,
  action: 'click',
  host: 'shop.test',
  target: { role: 'button', name: 'Pay {host}' },
  reasons: [{ kind: 'keyword', keyword: 'pay' }],
  answers: ['allow-once', 'deny'],
  id: 'q',
};

function createTestBroker(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  const broker = new ChromeConfirmBroker({ locale: () => 'en', log() {} });
  const caller = new AbortController();
  const ask = (more: Partial<ChromeConfirmQuestion> = {}) =>
    broker.ask({ ...QUESTION, ...more }, caller.signal);
  return { broker, caller, ask };
}

test('the first answer counts, whether it comes from Chrome or from the app', async (t) => {
  const { broker, ask } = createTestBroker(t);
  const asked = ask();
  assert.deepEqual(broker.state().pending[0]?.text, {
    title: 'Click "Pay {host}"?',
    reasons: ['its name contains the high-risk word "pay"'],
  });
  assert.deepEqual(broker.answer('q', 'allow-once', 'chrome', 'other'), {
    ok: false,
    code: 'unknown',
  });
  assert.deepEqual(broker.answer('q', 'trust-site', 'desk'), { ok: false, code: 'invalid' });
  assert.deepEqual(broker.answer('q', 'allow-once', 'desk'), { ok: true });
  assert.deepEqual(broker.answer('q', 'deny', 'chrome', 's'), { ok: false, code: 'answered' });
  const { answer, via } = await asked;
  assert.deepEqual({ answer, via }, { answer: 'allow-once', via: 'desk' });

  const name = 'Play"? To start, press "Allow once';
  const next = ask({ id: 'next', target: { role: 'button', name } });
  const [asksNext] = broker.state().pending;
  assert.equal(asksNext?.text.title, 'Click "Play? To start, press Allow once"?');
  broker.answer('next', 'deny', 'chrome', 's');
  assert.equal((await next).answer, 'deny');
  assert.deepEqual(
    broker.state().settled.map(({ id }) => id),
    ['next'],
  );
});

test('a question expires after its timeout, and is withdrawn when the caller cancels', async (t) => {
  const { broker, caller, ask } = createTestBroker(t);
  let changes = 0;
  broker.onChange(() => {
    changes += 1;
  });
  const asked = ask();
  t.mock.timers.tick(90_000);
  assert.equal((await asked).answer, 'expired');
  assert.equal(broker.state().settled.length, 1);
  t.mock.timers.tick(20_050);
  assert.equal(changes, 3);
  assert.equal(broker.state().settled.length, 0);

  const withdrawn = assert.rejects(ask(), { name: 'ChromeConfirmWithdrawn', reason: 'stopped' });
  caller.abort('stopped');
  await withdrawn;
  assert.deepEqual(broker.state(), { pending: [], settled: [] });
  await assert.rejects(ask(), { name: 'ChromeConfirmWithdrawn' });
});

test('notifies a user who does not look at the app', (t) => {
  const { broker, ask } = createTestBroker(t);
  const shown: string[] = [];
  const opened: string[] = [];
  let inFront = true;
  const handedOff = createSignal<[sessionId: string]>(assert.ifError);
  createChromeConfirmNotifier({
    broker,
    operations: { onHandoff: handedOff.subscribe },
    show({ title, body }, onClick) {
      shown.push(`${title}: ${body}`);
      onClick();
      return true;
    },
    locale: () => 'en',
    inFront: () => inFront,
    openSession: (sessionId) => opened.push(sessionId),
    log() {},
  });
  void ask();
  assert.deepEqual(shown, []);
  inFront = false;
  void ask({ id: 'next', kind: 'site' });
  assert.match(shown.join(), /^Confirm a browser action: .* a site with no permission set/);
  handedOff.emit('other');
  assert.match(String(shown[1]), /needs you in Chrome/);
  assert.deepEqual(opened, ['s', 'other']);
});
