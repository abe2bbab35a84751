import type { Socket } from 'node:net';
import { errorClassOf } from '../../common/errors.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import { encodeFrame } from './frames.ts';

/**
 * The link to one extension, through a native messaging host that has proved that it knows the
 * secret.
 */
export interface HostLink {
  /** Does nothing after the link was closed. */
  send(value: unknown): void;
  onMessage(listener: (value: unknown) => void): Unsubscribe;
  onClose(listener: () => void): Unsubscribe;
  /** Closes the link after everything that was sent has arrived. */
  close(): void;
  readonly closed: boolean;
  /** The origin of the extension that started the host. */
  readonly callerOrigin: string | undefined;
}

/** Creates the link of a socket. Call `deliver` for each message that arrives. */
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
