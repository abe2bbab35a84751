import type { PageBridgeHost } from '../../platform.ts';
import type { MessagePart, PageMessage, PageStartData, ProcessMessage } from '../bridge-channel.ts';
import { createPlainDataReader } from '../plain-data-reader.ts';

/** Given by the process, as this script's surroundings: the event's name, and the app's script. */
declare const handOver: string;
declare const runBridgeScript: (host: PageBridgeHost) => void;

type Listener = (...values: readonly unknown[]) => void;
interface Waiting {
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: Error) => void;
}

/*
 * The page's scripts share this world and can replace whatever a global name or a prototype leads
 * to. So everything used after this script's first run is taken now, kept in lists without a
 * prototype, and called without looking anything up on an object of the page.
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
  let beginning: PageStartData | undefined;
  // The private world takes the first event and answers with the second, before this line ends.
  addEventListener(
    handOver,
    (event) => {
      event.stopImmediatePropagation();
      beginning = (event as MessageEvent<PageStartData>).data;
    },
    { once: true },
  );
  dispatchEvent(new MessageEvent(handOver, { ports: [port2] }));
  if (beginning) {
    followErrors(port);
    runBridgeScript(createHost(port, beginning));
  }
}

/** Only in the page's own world is anybody told of them. */
function followErrors(port: MessagePort): void {
  const tell = (text: string, source: string) => {
    const message: PageMessage = { type: 'error', text, source };
    apply(send, port, [message]);
  };
  addEventListener('error', ({ message, filename }) => tell(message, filename));
  addEventListener('unhandledrejection', ({ reason }) =>
    tell(`Uncaught (in promise) ${reason}`, ''),
  );
}

function createHost(port: MessagePort, beginning: PageStartData): PageBridgeHost {
  const waiting: Record<number, Waiting> = create(null);
  const listeners: Record<string, Record<string, Listener>> = create(null);
  /** By the number of the message that is coming. */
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
      // A plain loop over keys: an iterator would be the page's.
      for (const key in subscribed) tellListener(subscribed[key], message.values);
      return;
    }
    const request = waiting[message.id];
    delete waiting[message.id];
    if (message.type === 'answer') request?.resolve(message.value);
    else request?.reject(new NativeError(message.message));
  };

  return freeze({
    ...beginning,
    request(channel: string, values: readonly unknown[]) {
      return new NativePromise<unknown>((resolve, reject) => {
        count += 1;
        const message: PageMessage = { type: 'request', id: count, channel, values };
        apply(send, port, [message]);
        waiting[count] = { resolve, reject };
      });
    },
    pathOf(file: object) {
      return new NativePromise<string>((resolve, reject) => {
        count += 1;
        apply(send, port, [{ type: 'file', id: count, file }]);
        waiting[count] = { resolve: resolve as Waiting['resolve'], reject };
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
