import type { HiddenPageHost } from '../../../platform/platform.ts';
import type { FeishuSocketCommand, FeishuSocketEvent, SocketData } from '../socket-messages.ts';

declare const host: HiddenPageHost;

/** Size limit in bytes. A character of a text counts as two. */
const MAX_MESSAGE_BYTES = 8 * 1024 * 1024;
const MAX_BUFFERED_BYTES = 16 * 1024 * 1024;

const sockets = new Map<number, WebSocket>();

function open(id: number, url: string): void {
  const tell = (event: FeishuSocketEvent) => host.tell(event);
  const socket = new WebSocket(url);
  socket.binaryType = 'arraybuffer';
  sockets.set(id, socket);
  socket.onopen = () => tell({ id, type: 'open' });
  socket.onerror = () => tell({ id, type: 'error' });
  socket.onclose = () => {
    sockets.delete(id);
    tell({ id, type: 'close' });
  };
  socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    const content = typeof data === 'string' ? data : new Uint8Array(data);
    if (sizeOf(content) > MAX_MESSAGE_BYTES) socket.close();
    else tell({ id, type: 'message', data: content });
  };
}

function send(socket: WebSocket, data: SocketData): void {
  if (socket.readyState !== WebSocket.OPEN) return;
  if (socket.bufferedAmount + sizeOf(data) > MAX_BUFFERED_BYTES) socket.close();
  else socket.send(typeof data === 'string' ? data : new Uint8Array(data));
}

function sizeOf(data: SocketData): number {
  return typeof data === 'string' ? 2 * data.length : data.length;
}

// Messages come only from the app's own process, so they need no validation.
host.onMessage((message) => {
  const command = message as FeishuSocketCommand;
  const socket = sockets.get(command.id);
  if (command.act === 'open') open(command.id, command.url);
  else if (command.act === 'send') socket && send(socket, command.data);
  else {
    socket?.close();
    sockets.delete(command.id);
  }
});
