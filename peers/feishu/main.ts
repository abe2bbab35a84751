import { randomUUID } from 'node:crypto';
import { type WebSocket, WebSocketServer } from 'ws';
import {
  type ResponseChunks,
  type Routes,
  type StandIn,
  type StandInRequest,
  type StandInResponse,
  startStandIn,
} from '../common/stand-in.ts';
import { FEISHU_APP } from './app.ts';
import { type FeishuProxy, startFeishuProxy } from './feishu-proxy.ts';
import { chatPage } from './page.ts';

/**
 * Feishu's stand-in: a chat page for the user's colleagues, and the API that the bot uses. An app
 * needs `environment` and `browserArguments` to find it under the host names of "feishu.cn".
 */
export const FEISHU_NAME = 'feishu';
export const FEISHU_PORT = 3500;

export interface Feishu
  extends StandIn<keyof typeof SCENARIOS>,
    Pick<FeishuProxy, 'environment' | 'browserArguments' | 'tunnels'> {
  readonly messages: readonly ChatMessage[];
  /** The number of open WebSockets, of bots and tests. */
  readonly sockets: number;
  /** Returns how many bytes of the file have arrived. */
  received(file: string): number;
}

export interface ChatMessage {
  readonly from: string;
  readonly text: string;
}

const COLLEAGUE = { id: 'ou_zhou_ming', name: '周明' };
const CHAT = 'oc_lunch';

const CONNECT = 'POST /bot/connect';
const SCENARIOS = {
  unavailable: { about: 'no bot can connect', on: CONNECT, response: { status: 503 } },
  silent: { about: 'no request gets a response', on: '*', response: 'silence' },
} as const;

export async function startFeishu({ port }: { readonly port?: number } = {}): Promise<Feishu> {
  const messages: ChatMessage[] = [];
  const files = new Map<string, number>();
  const tickets = new Set<string>();
  const bots = new Set<WebSocket>();
  const upgrades = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 * 1024 });

  const forBot =
    (handle: (request: StandInRequest) => StandInResponse) =>
    (request: StandInRequest): StandInResponse =>
      tickets.has(request.bearer ?? '') ? handle(request) : { status: 401 };

  const routes: Routes = {
    'GET /': ({ headers }) => ({ body: chatPage(headers['accept-language']) }),
    'GET /chat': () => ({ body: { messages } }),
    'POST /chat': ({ body }) => {
      const text = String(body.text);
      messages.push({ from: COLLEAGUE.name, text });
      const said = { id: randomUUID(), chat: CHAT, speaker: COLLEAGUE, text };
      for (const bot of bots) bot.send(JSON.stringify(said));
      return {};
    },
    [CONNECT]: ({ body }) => {
      if (body.id !== FEISHU_APP.id || body.secret !== FEISHU_APP.secret) return { status: 403 };
      const ticket = randomUUID();
      tickets.add(ticket);
      return { body: { ticket, address: `wss://events.feishu.cn/bot?ticket=${ticket}` } };
    },
    'POST /bot/messages': forBot(({ body }) => {
      messages.push({ from: 'Orvane', text: String(body.text) });
      return {};
    }),

    'GET /headers': ({ headers }) => ({
      headers: { 'set-cookie': 'a=b', 'x-ravk-secret': 'not for the bot' },
      body: { ...headers },
    }),
    'GET /moved/:status': moved,
    'POST /moved/:status': moved,
    'PUT /files/:name': async ({ content, parameters: { name = '' } }) => {
      for await (const piece of content) files.set(name, (files.get(name) ?? 0) + piece.length);
      return { body: { size: files.get(name) ?? 0 } };
    },
    /** Responds with zeros, as many bytes as were uploaded. */
    'GET /files/:name': ({ parameters: { name = '' } }) => ({
      headers: { 'content-type': 'application/octet-stream' },
      body: emptyBytes(files.get(name) ?? 0),
    }),
  };

  const standIn = await startStandIn({
    name: FEISHU_NAME,
    port,
    routes,
    scenarios: SCENARIOS,
    upgrade(request, socket, head) {
      const { pathname, searchParams } = new URL(request.url ?? '/', 'http://feishu');
      upgrades.handleUpgrade(request, socket, head, (opened) => {
        if (pathname === '/echo') return greet(opened);
        if (pathname === '/flood') return flood(opened, searchParams);
        if (!tickets.has(searchParams.get('ticket') ?? '')) return opened.close();
        bots.add(opened);
        opened.on('close', () => bots.delete(opened));
      });
    },
  });
  const proxy = await startFeishuProxy(Number(new URL(standIn.origin).port));

  return {
    ...standIn,
    environment: proxy.environment,
    browserArguments: proxy.browserArguments,
    tunnels: proxy.tunnels,
    messages,
    get sockets() {
      return upgrades.clients.size;
    },
    received: (file) => files.get(file) ?? 0,
    async stop() {
      for (const socket of upgrades.clients) socket.terminate();
      proxy.close();
      await standIn.stop();
    },
  };
}

/** Redirects to the address in `to`. */
function moved({ path, parameters }: StandInRequest): StandInResponse {
  const location = new URL(path, 'http://feishu').searchParams.get('to') ?? '/';
  return { status: Number(parameters.status), headers: { location } };
}

/** Sends three messages at once, and then returns every message that it receives. */
function greet(socket: WebSocket): void {
  for (const message of ['one', Buffer.from([1, 2, 3]), 'three']) socket.send(message);
  socket.on('message', (data, binary) => socket.send(data, { binary }));
}

/** Sends `count` messages of `size` characters as fast as possible. */
function flood(socket: WebSocket, order: URLSearchParams): void {
  const message = 'x'.repeat(Number(order.get('size')));
  for (let count = Number(order.get('count')); count > 0; count -= 1) socket.send(message);
}

async function* emptyBytes(size: number): ResponseChunks {
  const piece = Buffer.alloc(256 * 1024);
  for (let left = size; left > 0; left -= piece.length) yield piece.subarray(0, left);
}

if (import.meta.main) {
  const { origin, environment, browserArguments } = await startFeishu({ port: FEISHU_PORT });
  console.log(`Feishu on ${origin}`);
  for (const [name, value] of Object.entries(environment)) console.log(`${name}=${value}`);
  console.log(`ORVANE_BROWSER_ARGUMENTS='${JSON.stringify(browserArguments)}'`);
}
