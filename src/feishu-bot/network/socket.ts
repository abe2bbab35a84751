import { readFileSync } from 'node:fs';
import type { HiddenPage, Platform } from '../../platform/index.ts';
import {
  type FeishuSocketCommand,
  type FeishuSocketEvent,
  isFeishuSocketEvent,
  type SocketData,
} from './socket-messages.ts';

/**
 * Opens a WebSocket in the app's browser, which uses the proxies and certificates of the system.
 * Resolves when the socket is open, and rejects if it cannot be opened. The signal closes it.
 */
export type OpenFeishuSocket = (
  url: string,
  handlers: FeishuSocketHandlers,
  signal: AbortSignal,
) => Promise<FeishuSocket>;

export interface FeishuSocketHandlers {
  message(data: SocketData): void;
  /** Called once when the socket has closed or could not be opened. */
  close(): void;
}

export interface FeishuSocket {
  send(data: SocketData): void;
}

/** Hidden page with the sockets. It exists only while there are any. */
interface SocketPage extends Pick<HiddenPage, 'close'> {
  readonly sockets: Map<number, { handle(event: FeishuSocketEvent): void; close(): void }>;
  tell(command: FeishuSocketCommand): void;
}

const OPEN_TIMEOUT_MS = 12_000;

export function createSystemFeishuSocketFactory(
  openHiddenPage: Platform['openHiddenPage'],
  /** Path of the page's script, which is built from page/sockets.ts. */
  scriptPath: string,
): OpenFeishuSocket {
  let lastId = 0;
  let current: SocketPage | undefined;

  function openPage(): SocketPage {
    const { tell, close, onMessage, onEnded } = openHiddenPage(readFileSync(scriptPath, 'utf8'));
    const sockets: SocketPage['sockets'] = new Map();
    onMessage((event) => {
      if (isFeishuSocketEvent(event)) sockets.get(event.id)?.handle(event);
    });
    onEnded(() => {
      for (const socket of [...sockets.values()]) socket.close();
    });
    return { sockets, tell, close };
  }

  return (url, handlers, signal) =>
    new Promise((resolve, reject) => {
      if (signal.aborted) return reject(new Error('system-websocket-cancelled'));
      current ??= openPage();
      const page = current;
      lastId += 1;
      const id = lastId;

      function close(): void {
        if (!page.sockets.delete(id)) return;
        clearTimeout(timer);
        signal.removeEventListener('abort', close);
        page.tell({ id, act: 'close' });
        if (page.sockets.size === 0) {
          page.close();
          current = undefined;
        }
        reject(new Error('system-websocket-failed'));
        handlers.close();
      }

      const timer = setTimeout(close, OPEN_TIMEOUT_MS);
      signal.addEventListener('abort', close);
      page.sockets.set(id, {
        close,
        handle(event) {
          if (event.type === 'message') handlers.message(event.data);
          else if (event.type === 'open') {
            clearTimeout(timer);
            resolve({ send: (data) => page.tell({ id, act: 'send', data }) });
          } else close();
        },
      });
      page.tell({ id, act: 'open', url });
    });
}
