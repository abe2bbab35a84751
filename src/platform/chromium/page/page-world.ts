import type { PageBridgeHost } from '../../platform.ts';
import type { MessagePart, PageMessage, PageStartData, ProcessMessage } from '../bridge-channel.ts';
import { createPlainDataReader } from '../plain-data-reader.ts';

/** Provided by the code around this script: the name of the event, and the app's bridge script. */
declare const handOver: string;
declare const runBridgeScript: (host: PageBridgeHost) => void;

type Listener = (...values: readonly unknown[]) => void;
interface PendingRequest {
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: Error) => void;
}

/*
 * The page's scripts share this world, and can replace globals and prototypes. So everything that
 * this script uses later is read now, kept in objects without a prototype, and called without a
 * lookup on a page's object.
 */
const { apply } = Reflect;
const { create, freeze } = Object;
const NativePromise = Promise;
const NativeError = Error;
const report = reportError;
const send = MessagePort.prototype.postMessage;
const readData = getterOf(MessageEvent.prototype, 'data');

function getterOf(prototype: object, name: string): () => unknown {
  const getter = Object.getOwnPropertyDescriptor(prototype, name)?.get;
  if (!getter) throw new Error(`No ${name}`);
  return getter;
}

if (window === window.top) {
  const { port1: port, port2 } = new MessageChannel();
  let startData: PageStartData | undefined;
  // The private script receives the first event, and sends the second one before `dispatchEvent`
  // returns.
  addEventListener(
    handOver,
    (event) => {
      event.stopImmediatePropagation();
      startData = (event as MessageEvent<PageStartData>).data;
    },
    { once: true },
  );
  dispatchEvent(new MessageEvent(handOver, { ports: [port2] }));
  if (startData) {
    reportErrors(port);
    runBridgeScript(createHost(port, startData));
  }
}

/** Reports uncaught errors, because these events only fire in the page's own world. */
function reportErrors(port: MessagePort): void {
  const tell = (text: string, source: string) => {
    const message: PageMessage = { type: 'error', text, source };
    apply(send, port, [message]);
  };
  addEventListener('error', ({ message, filename }) => tell(message, filename));
  addEventListener('unhandledrejection', ({ reason }) =>
    tell(`Uncaught (in promise) ${reason}`, ''),
  );
}

function createHost(port: MessagePort, startData: PageStartData): PageBridgeHost {
  const requests: Record<number, PendingRequest> = create(null);
  const listeners: Record<string, Record<string, Listener>> = create(null);
  /** Readers of incomplete messages, by message ID. */
  const readers: Record<number, ReturnType<typeof createPlainDataReader>> = create(null);
  let count = 0;

  port.onmessage = (event) => {
    const part = apply(readData, event, []) as MessagePart;
    readers[part.message] ??= createPlainDataReader();
    const read = readers[part.message]?.(part);
    if (!read) return;
    delete readers[part.message];
    const message = read.data as ProcessMessage;
    if (message.type === 'push') {
      const subscribed = listeners[message.channel];
      if (!subscribed) return;
      // A "for of" loop would use the iterator of the page's own arrays, which its scripts can
      // replace.
      for (const key in subscribed) tellListener(subscribed[key], message.values);
      return;
    }
    const request = requests[message.id];
    delete requests[message.id];
    if (message.type === 'response') request?.resolve(message.value);
    else request?.reject(new NativeError(message.message));
  };

  return freeze({
    ...startData,
    request(channel: string, values: readonly unknown[]) {
      return new NativePromise<unknown>((resolve, reject) => {
        count += 1;
        const message: PageMessage = { type: 'request', id: count, channel, values };
        apply(send, port, [message]);
        requests[count] = { resolve, reject };
      });
    },
    pathOf(file: object) {
      return new NativePromise<string>((resolve, reject) => {
        count += 1;
        apply(send, port, [{ type: 'file', id: count, file }]);
        requests[count] = { resolve: resolve as PendingRequest['resolve'], reject };
      });
    },
    subscribe(channel: string, listener: Listener) {
      count += 1;
      const key = count;
      listeners[channel] ??= create(null) as Record<string, Listener>;
      const subscribed = listeners[channel];
      subscribed[key] = listener;
      return () => void delete subscribed[key];
    },
  });
}

function tellListener(listener: Listener | undefined, values: readonly unknown[]): void {
  if (!listener) return;
  try {
    apply(listener, undefined, values);
  } catch (error) {
    apply(report, window, [error]);
  }
}
