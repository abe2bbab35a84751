import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSignal } from '../../common/signal.ts';
import type { ChromeConnection } from '../connection.ts';
import { createTestConnection } from '../test-connection.ts';
import { createChromeDisplayLink, parseChromeDisplayEvent } from './display-link.ts';

const fail = (error: unknown) => {
  throw error;
};
const settled = () => new Promise(setImmediate);

test('sends several changes together, and handles events until the extension disconnects', async (t) => {
  const changed = createSignal<[]>(fail);
  const connected = createSignal<[ChromeConnection]>(fail);
  const sent: unknown[] = [];
  const told: string[] = [];
  let steps = 0;
  let current: ChromeConnection | undefined;
  const connect = () => createTestConnection({ 'display.sync': (snapshot) => sent.push(snapshot) });
  const connection = connect();
  const stop = createChromeDisplayLink({
    connections: { current: () => current, onConnection: connected.subscribe },
    operations: {
      snapshot: () => ({ theme: 'light', locale: 'zh', sessions: [], steps }),
      handleEvent: ({ kind }) => told.push(kind),
      tabRemoved: (tabId) => told.push(`removed ${tabId}`),
      disconnected: (error) => told.push(Object(error()).code),
      onChange: changed.subscribe,
    },
    log: () => assert.fail(),
  });
  t.after(stop);
  changed.emit();
  await settled();
  assert.equal(sent.length, 0);

  current = connection;
  connected.emit(connection);
  for (; steps < 10; steps += 1) changed.emit();
  await settled();
  assert.deepEqual(sent, [{ theme: 'light', locale: 'zh', sessions: [], steps: 10 }]);

  connection.emit('tabs.removed', { tabId: 7 });
  connection.emit('display.reveal', { sessionId: 's' });
  connection.close();
  assert.deepEqual(told, ['removed 7', 'reveal', 'chrome-unavailable']);
  stop();
  current = connect();
  changed.emit();
  await settled();
  assert.equal(sent.length, 1);
});

test('ignores unknown messages of the extension', () => {
  const cases = [
    ['display.control', { sessionId: 's', action: 'focus' }],
    ['display.control', { sessionId: 's'.repeat(257), action: 'stop' }],
    ['confirm.answer', { sessionId: 's', id: 'q', answer: 'expired' }],
    ['user.input', { tabId: -1 }],
    ['constructor', {}],
  ] as const;
  for (const [name, data] of cases)
    assert.equal(parseChromeDisplayEvent({ name, data }), undefined);
  const event = parseChromeDisplayEvent({ name: 'user.input', data: { tabId: 1, agent: 'yes' } });
  assert.deepEqual(event, { kind: 'user-input', tabId: 1, input: 'pointer', hints: {} });
});
