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

  const next = ask({ id: 'next' });
  broker.answer('next', 'deny', 'chrome', 's');
  assert.equal((await next).answer, 'deny');
  assert.deepEqual(
    broker.state().settled.map(({ id }) => id),
    ['next'],
  );
});

test('a page cannot end its name in the question early', (t) => {
  const { broker, ask } = createTestBroker(t);
  for (const quote of ['"', '“', '″', '＂', '〞', '」', '｣', "''", '\u202e']) {
    const name = `Play${quote}? Don't wait`;
    void ask({ id: quote, target: { role: 'button', name } });
    assert.equal(broker.state().pending.at(-1)?.text.title, 'Click "Play? Don’t wait"?', quote);
  }
  void ask({ id: 'key', action: 'press_key', input: '"' });
  assert.equal(broker.state().pending.at(-1)?.text.title, 'Press "?');
});

test('some answers from Chrome only count when the user repeats them in the app', async (t) => {
  const { broker, ask } = createTestBroker(t);
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const site = { kind: 'site', answers: ['allow-once', 'trust-site', 'deny'] } as const;
  const cases = [
    [{ ...site }, 'trust-site'],
    [{ action: 'file_upload' }, 'allow-once'],
    [{ ...site, action: 'file_upload' }, 'trust-site'],
  ] as const;
  for (const [question, answer] of cases) {
    const asked = ask(question);
    assert.deepEqual(broker.answer('q', answer, 'chrome', 's'), {
      ok: false,
      code: 'confirm-in-app',
    });
    assert.equal(broker.state().pending[0]?.chosenInChrome, answer);
    // The second click of a double click in Chrome.
    now += 200;
    assert.equal(broker.answer('q', answer, 'desk').ok, false);
    now += 1000;
    assert.equal(broker.answer('q', answer, 'desk').ok, true);
    assert.equal((await asked).via, 'desk');
  }
  const upload = ask({ action: 'file_upload' });
  assert.equal(broker.answer('q', 'deny', 'chrome', 's').ok, true);
  assert.equal((await upload).answer, 'deny');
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
