import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type WebSocket as ServerSocket, WebSocketServer } from 'ws';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createTestBrowser } from './test-browser.ts';

await build();
const browser = createTestBrowser();
const { host, profileDirectory } = browser;
const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
await once(server, 'listening');
const sockets: ServerSocket[] = [];
server.on('connection', (socket) => {
  sockets.push(socket);
  for (const message of ['one', Buffer.from([1, 2, 3]), 'three']) socket.send(message);
  socket.on('message', (data, binary) => socket.send(data, { binary }));
});
after(async () => {
  for (const socket of sockets) socket.terminate();
  server.close();
  await browser.end();
});

/**
 * Opens a socket to the address in the first message, and passes messages on in both directions.
 */
const SOCKET = `
  let socket;
  host.onMessage((message) => {
    if (socket) return socket.send(message);
    socket = new WebSocket(message);
    socket.binaryType = 'arraybuffer';
    socket.onmessage = ({ data }) =>
      host.tell(typeof data === 'string' ? data : { data: new Uint8Array(data), last: undefined });
  });`;

function openSocketPage() {
  const page = host.openHiddenPage(SOCKET);
  const received: unknown[] = [];
  let ends = 0;
  page.onMessage((message) => void received.push(message));
  page.onEnded(() => {
    ends += 1;
  });
  page.tell(`ws://127.0.0.1:${Object(server.address()).port}/`);
  return { ...page, received, ends: () => ends };
}

let earlyPage: ReturnType<typeof openSocketPage>;
before(async () => {
  const started = host.start();
  earlyPage = openSocketPage();
  await started;
});

test('opens a hidden page that was requested while the browser started', async () => {
  await eventually(() => earlyPage.received.length === 3);
  earlyPage.close();
});

test('exchanges messages with a hidden page in their order, also without a window', async () => {
  const window = browser.open();
  const page = openSocketPage();
  const greeting = ['one', { data: new Uint8Array([1, 2, 3]), last: undefined }, 'three'];
  await eventually(() => page.received.length === 3);
  assert.deepEqual(page.received, greeting);
  assert.equal(host.windows().length, 1);

  window.close();
  await eventually(() => window.destroyed);
  const large = new Uint8Array(2 * 1024 * 1024).fill(7);
  page.tell('again');
  page.tell(large);
  await eventually(() => page.received.length === 5);
  assert.deepEqual(page.received.slice(3), ['again', { data: large, last: undefined }]);

  page.close();
  await eventually(() => sockets.every(({ readyState }) => readyState === 3));
  assert.equal(page.ends(), 0);
});

test('reports a crashed hidden page once, and opens another one', async () => {
  const page = openSocketPage();
  await eventually(() => page.received.length === 3);
  await crashHiddenPage();
  await eventually(() => page.ends() === 1);
  page.tell('too late');
  const next = openSocketPage();
  await eventually(() => next.received.length === 3);
  next.close();
});

async function crashHiddenPage(): Promise<void> {
  const [port] = (await readFile(join(profileDirectory, 'DevToolsActivePort'), 'utf8')).split('\n');
  const pages: unknown = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
  const page = Array.isArray(pages) && pages.find(({ url }) => url === 'about:blank');
  const line = new WebSocket(page.webSocketDebuggerUrl);
  line.onopen = () => line.send('{"id":1,"method":"Page.crash"}');
}
