import type { Socket } from 'node:net';
import { errorClassOf } from '../../common/errors.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import { encodeFrame } from './frames.ts';

/** The way to one extension, through a program that has proved itself. */
export interface HostLink {
  /** Nothing once it is closed. */
  send(value: unknown): void;
  onMessage(listener: (value: unknown) => void): Unsubscribe;
  onClose(listener: () => void): Unsubscribe;
  /** What has been sent still arrives. */
  close(): void;
  readonly closed: boolean;
  /** The extension that has started the program. */
  readonly callerOrigin: string | undefined;
}

/** The link of a connection, and how what arrives is handed to its listeners. */
export function linkFor(
  socket: Socket,
  callerOrigin: string | undefined,
  log: AgentBrowserLog,
): { readonly link: HostLink; readonly deliver: (value: unknown) => void } {
  const messages = createSignal<[unknown]>((error) =>
    log('message listener failed', errorClassOf(error)),
  );
  const closing = createSignal<[]>((error) => log('close listener failed', errorClassOf(error)));
  let closed = false;
  socket.on('close', () => {
    closed = true;
    closing.emit();
  });
  const link = Object.freeze<HostLink>({
    send(value) {
      if (!closed && socket.writable) socket.write(encodeFrame(value));
    },
    onMessage: messages.subscribe,
    onClose: closing.subscribe,
    close: () => void socket.end(),
    get closed() {
      return closed;
    },
    callerOrigin,
  });
  return { link, deliver: messages.emit };
}
