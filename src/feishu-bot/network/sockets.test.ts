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

/** Pages that do only what the test does in their place. */
function createPages() {
  const pages: ReturnType<typeof openPage>[] = [];
  function openPage() {
    const fail = (error: unknown) => {
      throw error;
    };
    const messages = createSignal<[unknown]>(fail);
    const ended = createSignal<[]>(fail);
    const told: unknown[] = [];
    let closed = false;
    const page: HiddenPage = {
      tell: (message) => void told.push(message),
      onMessage: messages.subscribe,
      onEnded: ended.subscribe,
      close() {
        closed = true;
      },
    };
    return { page, told, says: messages.emit, crashes: ended.emit, isClosed: () => closed };
  }
  const openSocket = createSystemFeishuSocketFactory(
    () => {
      const opened = openPage();
      pages.push(opened);
      return opened.page;
    },
    import.meta.filename,
  );

  /** Answers how often its end was told. */
  function open(signal = new AbortController().signal) {
    const heard: unknown[] = [];
    let ends = 0;
    const close = () => {
      ends += 1;
    };
    const opening = openSocket(
      'wss://a.feishu.cn/',
      { message: (data) => void heard.push(data), close },
      signal,
    );
    opening.catch(() => {});
    return { opening, heard, ends: () => ends };
  }
  return { pages, open, openSocket };
}

test('sockets share a page, which goes with the last of them', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { pages, open } = createPages();
  const leaving = new AbortController();
  const [one, other] = [open(leaving.signal), open()];
  const [page] = pages;
  page?.says({ id: 1, type: 'open' });
  page?.says({ id: 1, type: 'message', data: 'a' });
  page?.says({ id: 1, type: 'message' });
  page?.says({ id: 1, type: 'nonsense' });
  (await one.opening).send('b');
  assert.deepEqual(one.heard, ['a']);

  t.mock.timers.tick(12_000);
  await assert.rejects(other.opening, /system-websocket-failed/);
  assert.deepEqual([one.ends(), other.ends(), page?.isClosed()], [0, 1, false]);
  leaving.abort();
  assert.deepEqual([one.ends(), other.ends(), page?.isClosed()], [1, 1, true]);
  assert.deepEqual(page?.told, [
    { id: 1, act: 'open', url: 'wss://a.feishu.cn/' },
    { id: 2, act: 'open', url: 'wss://a.feishu.cn/' },
    { id: 1, act: 'send', data: 'b' },
    { id: 2, act: 'close' },
    { id: 1, act: 'close' },
  ]);

  await assert.rejects(open(leaving.signal).opening, /system-websocket-cancelled/);
  assert.equal(pages.length, 1);
  const [third, fourth] = [open(), open()];
  pages[1]?.says({ id: 3, type: 'open' });
  pages[1]?.crashes();
  assert.deepEqual([third.ends(), fourth.ends()], [1, 1]);
  open();
  assert.deepEqual(pages[2]?.told, [{ id: 5, act: 'open', url: 'wss://a.feishu.cn/' }]);
});

/** A bot that asks for a socket, and the page that is to open it. */
async function begin(t: TestContext) {
  const { pages, openSocket } = createPages();
  const network = createFeishuNetwork({ http: async () => {}, openSocket, log: () => {} });
  const { server, origin } = await serveForTest(t, () => {});
  server.on('upgrade', network.upgrade);
  const bot = new WebSocket(origin.replace('http', 'ws'), {
    headers: { 'x-ravk-feishu-target': 'wss://a.feishu.cn/' },
  });
  const heard: unknown[] = [];
  bot.on('message', (data, binary) => heard.push(binary ? data : String(data)));
  bot.on('error', () => {});
  await eventually(() => pages.length === 1);
  const says = (event: object) => pages[0]?.says({ id: 1, ...event });
  return { bot, heard, says, network, isOver: () => pages[0]?.isClosed() === true };
}

test('what Feishu says before the bot is there comes first, and too much of it ends both', async (t) => {
  const { bot, heard, says, isOver } = await begin(t);
  const bytes = Buffer.from([1, 2]);
  says({ type: 'open' });
  says({ type: 'message', data: 'one' });
  says({ type: 'message', data: bytes });
  await once(bot, 'open');
  says({ type: 'message', data: 'three' });
  await eventually(() => heard.length === 3);
  assert.deepEqual(heard, ['one', bytes, 'three']);
  // Three bytes each.
  says({ type: 'message', data: '字'.repeat(3 * 1024 * 1024) });
  await once(bot, 'close');
  assert.equal(isOver(), true);
});

test('a bot without a way to Feishu is cut off, and so is one that nobody may use any more', async (t) => {
  const refused = await begin(t);
  refused.says({ type: 'error' });
  await eventually(() => refused.bot.readyState === WebSocket.CLOSED);
  assert.equal(refused.isOver(), true);

  const { bot, says, network, isOver } = await begin(t);
  says({ type: 'open' });
  await once(bot, 'open');
  network.close();
  await once(bot, 'close');
  await setImmediate();
  assert.equal(isOver(), true);
});
