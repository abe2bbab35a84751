import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Log } from '../../common/log.ts';
import type { FeishuHttp } from './http.ts';
import type { OpenFeishuSocket } from './socket.ts';
import type { SocketData } from './socket-messages.ts';
import { feishuNetworkTarget } from './target.ts';

/** Relays the bot's requests and WebSockets to Feishu through the app's network connection. */
export interface FeishuNetwork {
  /** Rejects if the request fails. Part of the response may have been sent by then. */
  http(request: IncomingMessage, response: ServerResponse): Promise<void>;
  /** Throws if the bot may not use the address, and closes the socket if the connection fails. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  /** Aborts all running requests and closes all WebSockets. */
  close(): void;
}

export interface FeishuNetworkOptions {
  readonly http: FeishuHttp;
  readonly openSocket: OpenFeishuSocket;
  readonly log: Log;
}

const TARGET_HEADER = 'x-ravk-feishu-target';
/** Size limit in bytes for a message, in both directions. */
const MAX_FRAME = 8 * 1024 * 1024;
/** Limit for messages that the bot has not received yet. */
const MAX_BUFFERED_BYTES = 2 * MAX_FRAME;

export function createFeishuNetwork(options: FeishuNetworkOptions): FeishuNetwork {
  const { http, openSocket, log } = options;
  const closers = new Set<() => void>();
  const upgrades = new WebSocketServer({
    noServer: true,
    clientTracking: false,
    maxPayload: MAX_FRAME,
  });

  /**
   * Accepts the bot's WebSocket once the one to Feishu is open. Messages from Feishu that arrive
   * earlier are kept for the bot.
   */
  async function relay(
    target: string,
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
  ): Promise<void> {
    const closed = new AbortController();
    let bot: WebSocket | undefined;
    let early: SocketData[] = [];
    let earlyBytes = 0;

    function close(): void {
      closers.delete(close);
      closed.abort();
      socket.destroy();
    }
    closers.add(close);
    socket.once('close', close);

    function message(data: SocketData): void {
      const size = Buffer.byteLength(data);
      const buffered = bot?.bufferedAmount ?? earlyBytes;
      if (size > MAX_FRAME || buffered + size > MAX_BUFFERED_BYTES) close();
      else if (bot) bot.send(data);
      else {
        early.push(data);
        earlyBytes += size;
      }
    }

    try {
      const upstream = await openSocket(target, { message, close }, closed.signal);
      if (closed.signal.aborted) return;
      upgrades.handleUpgrade(request, socket, head, (opened) => {
        bot = opened;
        bot.on('error', close);
        bot.on('message', (data: Buffer, binary) => upstream.send(binary ? data : String(data)));
        for (const data of early) bot.send(data);
        early = [];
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
