import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Log } from '../../common/log.ts';
import type { FeishuHttp } from './http.ts';
import type { OpenFeishuSocket } from './socket.ts';
import type { SocketData } from './socket-messages.ts';
import { feishuNetworkTarget } from './target.ts';

/** Carries the bot's traffic to Feishu, as the app's own. */
export interface FeishuNetwork {
  /** Fails when the relay does; the answer may have begun by then. */
  http(request: IncomingMessage, response: ServerResponse): Promise<void>;
  /** Throws, or ends the socket, when there is no way to where the bot wants to go. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  /** Cuts everything that is carried now. */
  close(): void;
}

export interface FeishuNetworkOptions {
  readonly http: FeishuHttp;
  readonly openSocket: OpenFeishuSocket;
  readonly log: Log;
}

const TARGET_HEADER = 'x-ravk-feishu-target';
/** In either direction. */
const MAX_FRAME = 8 * 1024 * 1024;
/** As much may wait for a bot that does not read. */
const MOST_WAITING = 2 * MAX_FRAME;

export function createFeishuNetwork(options: FeishuNetworkOptions): FeishuNetwork {
  const { http, openSocket, log } = options;
  const closers = new Set<() => void>();
  const upgrades = new WebSocketServer({
    noServer: true,
    clientTracking: false,
    maxPayload: MAX_FRAME,
  });

  /** The bot has its answer when the way is open; what comes before that waits for it. */
  async function relay(
    target: string,
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
  ): Promise<void> {
    const ending = new AbortController();
    let bot: WebSocket | undefined;
    let held: SocketData[] = [];
    let heldBytes = 0;

    function close(): void {
      closers.delete(close);
      ending.abort();
      socket.destroy();
    }
    closers.add(close);
    socket.once('close', close);

    function message(data: SocketData): void {
      const size = Buffer.byteLength(data);
      const waiting = bot?.bufferedAmount ?? heldBytes;
      if (size > MAX_FRAME || waiting + size > MOST_WAITING) close();
      else if (bot) bot.send(data);
      else {
        held.push(data);
        heldBytes += size;
      }
    }

    try {
      const upstream = await openSocket(target, { message, close }, ending.signal);
      if (ending.signal.aborted) return;
      upgrades.handleUpgrade(request, socket, head, (opened) => {
        bot = opened;
        bot.on('error', close);
        bot.on('message', (data: Buffer, binary) => upstream.send(binary ? data : String(data)));
        for (const data of held) bot.send(data);
        held = [];
      });
    } catch {
      log('[feishu-network] system websocket connection failed');
      close();
    }
  }

  return Object.freeze<FeishuNetwork>({
    async http(request, response) {
      const target = feishuNetworkTarget(request.headers[TARGET_HEADER]);
      const close = () => void response.destroy();
      closers.add(close);
      try {
        await http(request, response, target);
      } finally {
        closers.delete(close);
      }
    },
    upgrade(request, socket, head) {
      const target = feishuNetworkTarget(request.headers[TARGET_HEADER], 'wss:');
      void relay(target, request, socket, head);
    },
    close() {
      for (const close of [...closers]) close();
    },
  });
}
