import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { serveForTest } from '../../../peers/common/listen.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createSignal } from '../../common/signal.ts';
import type { HiddenPage } from '../../platform/index.ts';
import { createFeishuNetwork } from './network.ts';
import { createSystemFeishuSocketFactory } from './socket.ts';

/** Creates fake hidden pages, whose events the test sends. */
function createPages() {
  const pages: ReturnType<typeof openPage>[] = [];
  function openPage() {
    const fail = (error: unknown) => {
      throw error;
    };
    const messages = createSignal<[unknown]>(fail);
    const ended = createSignal<[]>(fail);
    const commands: unknown[] = [];
    let closed = false;
    const page: HiddenPage = {
      tell: (message) => void commands.push(message),
      onMessage: messages.subscribe,
      onEnded: ended.subscribe,
      close() {
        closed = true;
      },
    };
    return { page, commands, send: messages.emit, crash: ended.emit, isClosed: () => closed };
  }
  const openSocket = createSystemFeishuSocketFactory(
    () => {
      const opened = openPage();
      pages.push(opened);
      return opened.page;
    },
    import.meta.filename,
  );

  /** Opens a socket. `closings` counts the calls of its `close` handler. */
  function open(signal = new AbortController().signal) {
    const received: unknown[] = [];
    let closings = 0;
    const close = () => {
      closings += 1;
    };
    const opening = openSocket(
      'wss://a.feishu.cn/',
      { message: (data) => void received.push(data), close },
      signal,
    );
    opening.catch(() => {});
    return { opening, received, closings: () => closings };
  }
  return { pages, open, openSocket };
}

test('opens all sockets in one hidden page, and closes it with the last of them', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { pages, open } = createPages();
  const controller = new AbortController();
  const [one, other] = [open(controller.signal), open()];
  const [page] = pages;
  page?.send({ id: 1, type: 'open' });
  page?.send({ id: 1, type: 'message', data: 'a' });
  page?.send({ id: 1, type: 'message' });
  page?.send({ id: 1, type: 'nonsense' });
  (await one.opening).send('b');
  assert.deepEqual(one.received, ['a']);

  t.mock.timers.tick(12_000);
  await assert.rejects(other.opening, /system-websocket-failed/);
  assert.deepEqual([one.closings(), other.closings(), page?.isClosed()], [0, 1, false]);
  controller.abort();
  assert.deepEqual([one.closings(), other.closings(), page?.isClosed()], [1, 1, true]);
  assert.deepEqual(page?.commands, [
    { id: 1, act: 'open', url: 'wss://a.feishu.cn/' },
    { id: 2, act: 'open', url: 'wss://a.feishu.cn/' },
    { id: 1, act: 'send', data: 'b' },
    { id: 2, act: 'close' },
    { id: 1, act: 'close' },
  ]);

  await assert.rejects(open(controller.signal).opening, /system-websocket-cancelled/);
  assert.equal(pages.length, 1);
  const [third, fourth] = [open(), open()];
  pages[1]?.send({ id: 3, type: 'open' });
  pages[1]?.crash();
  assert.deepEqual([third.closings(), fourth.closings()], [1, 1]);
  open();
  assert.deepEqual(pages[2]?.commands, [{ id: 5, act: 'open', url: 'wss://a.feishu.cn/' }]);
});

/** Connects a bot, and returns it with the fake page that opens the socket to Feishu. */
async function connectBot(t: TestContext) {
  const { pages, openSocket } = createPages();
  const network = createFeishuNetwork({ http: async () => {}, openSocket, log: () => {} });
  const { server, origin } = await serveForTest(t, () => {});
  server.on('upgrade', network.upgrade);
  const bot = new WebSocket(origin.replace('http', 'ws'), {
    headers: { 'x-ravk-feishu-target': 'wss://a.feishu.cn/' },
  });
  const received: unknown[] = [];
  bot.on('message', (data, binary) => received.push(binary ? data : String(data)));
  bot.on('error', () => {});
  await eventually(() => pages.length === 1);
  const send = (event: object) => pages[0]?.send({ id: 1, ...event });
  return { bot, received, send, network, isClosed: () => pages[0]?.isClosed() === true };
}

test('delivers messages that arrive before the bot is connected, and closes on a too large one', async (t) => {
  const { bot, received, send, isClosed } = await connectBot(t);
  const bytes = Buffer.from([1, 2]);
  send({ type: 'open' });
  send({ type: 'message', data: 'one' });
  send({ type: 'message', data: bytes });
  await once(bot, 'open');
  send({ type: 'message', data: 'three' });
  await eventually(() => received.length === 3);
  assert.deepEqual(received, ['one', bytes, 'three']);
  // These characters have three bytes each.
  send({ type: 'message', data: '字'.repeat(3 * 1024 * 1024) });
  await once(bot, 'close');
  assert.equal(isClosed(), true);
});

test('closes the WebSocket of the bot if Feishu cannot be reached or the relay closes', async (t) => {
  const refused = await connectBot(t);
  refused.send({ type: 'error' });
  await eventually(() => refused.bot.readyState === WebSocket.CLOSED);
  assert.equal(refused.isClosed(), true);

  const { bot, send, network, isClosed } = await connectBot(t);
  send({ type: 'open' });
  await once(bot, 'open');
  network.close();
  await once(bot, 'close');
  await setImmediate();
  assert.equal(isClosed(), true);
});
