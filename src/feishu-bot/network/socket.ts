import { readFileSync } from 'node:fs';
import type { HiddenPage, Platform } from '../../platform/index.ts';
import {
  type FeishuSocketCommand,
  type FeishuSocketEvent,
  isFeishuSocketEvent,
  type SocketData,
} from './socket-messages.ts';

/**
 * Opens a WebSocket as the browser does, which knows the system's proxies and certificates. Settles when
 * it is open, and fails when it cannot be opened. The signal ends it at any time.
 */
export type OpenFeishuSocket = (
  url: string,
  handlers: FeishuSocketHandlers,
  signal: AbortSignal,
) => Promise<FeishuSocket>;

export interface FeishuSocketHandlers {
  message(data: SocketData): void;
  /** It has ended, for whatever reason; also when it never opened. Told once. */
  close(): void;
}

export interface FeishuSocket {
  send(data: SocketData): void;
}

/** The page that holds the sockets is there as long as there is one. */
interface SocketPage extends Pick<HiddenPage, 'close'> {
  readonly sockets: Map<number, { hear(event: FeishuSocketEvent): void; close(): void }>;
  tell(command: FeishuSocketCommand): void;
}

const OPEN_TIMEOUT_MS = 12_000;

export function createSystemFeishuSocketFactory(
  openHiddenPage: Platform['openHiddenPage'],
  /** The page's script, which is made of page/sockets.ts. */
  scriptPath: string,
): OpenFeishuSocket {
  let lastId = 0;
  let current: SocketPage | undefined;

  function openPage(): SocketPage {
    const { tell, close, onMessage, onEnded } = openHiddenPage(readFileSync(scriptPath, 'utf8'));
    const sockets: SocketPage['sockets'] = new Map();
    onMessage((event) => {
      if (isFeishuSocketEvent(event)) sockets.get(event.id)?.hear(event);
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
        hear(event) {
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
