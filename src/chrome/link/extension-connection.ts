import { errorClassOf } from '../../common/errors.ts';
import { createSignal } from '../../common/signal.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import {
  ChromeBridgeRequestError,
  type ChromeConnection,
  type ChromeConnectionInfo,
  type ChromeEvent,
} from '../connection.ts';
import { NATIVE_TO_CHROME_LIMIT } from './frames.ts';
import type { HostLink } from './host-link.ts';
import { parseExtensionMessage } from './messages.ts';

/** Creates the requests and events of a link whose extension was accepted. */
export function createExtensionConnection(
  link: HostLink,
  info: ChromeConnectionInfo,
  log: AgentBrowserLog,
): ChromeConnection {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;
  const listenerFailed = (kind: string) => (error: unknown) =>
    log(`${kind} listener failed`, errorClassOf(error));
  const events = createSignal<[ChromeEvent]>(listenerFailed('event'));
  const closing = createSignal<[]>(listenerFailed('close'));

  link.onMessage((value) => {
    const message = parseExtensionMessage(value);
    switch (message?.type) {
      case 'result':
        waiting.get(message.id)?.resolve(message.result);
        return;
      case 'error':
        waiting
          .get(message.id)
          ?.reject(new ChromeBridgeRequestError(message.code, message.message));
        return;
      case 'event':
        events.emit({ name: message.name, data: message.data });
        return;
      case 'host-dropped':
        log(`the host dropped a message over 1 MB; size=${message.size}`);
        return;
      default:
        log('ignored an unknown message from the extension');
    }
  });
  link.onClose(() => {
    const gone = new ChromeBridgeRequestError(
      'extension-disconnected',
      'the Chrome extension disconnected',
    );
    for (const { reject } of waiting.values()) reject(gone);
    closing.emit();
  });

  return Object.freeze<ChromeConnection>({
    info,
    get closed() {
      return link.closed;
    },
    async request(method, params, signal) {
      if (link.closed) {
        throw new ChromeBridgeRequestError(
          'extension-disconnected',
          'the Chrome extension is not connected',
        );
      }
      const aborted = () => new ChromeBridgeRequestError('aborted', 'request aborted');
      if (signal?.aborted) throw aborted();
      lastId += 1;
      const id = lastId;
      const request = { type: 'request', id, method, ...(params && { params }) };
      if (Buffer.byteLength(JSON.stringify(request)) > NATIVE_TO_CHROME_LIMIT) {
        const message = `${method} is over the 1 MB Native Messaging limit`;
        throw new ChromeBridgeRequestError('request-too-large', message);
      }
      const response = Promise.withResolvers<unknown>();
      const abort = () => response.reject(aborted());
      waiting.set(id, response);
      signal?.addEventListener('abort', abort);
      link.send(request);
      try {
        return await response.promise;
      } finally {
        waiting.delete(id);
        signal?.removeEventListener('abort', abort);
      }
    },
    onEvent: events.subscribe,
    onClose: closing.subscribe,
    close: link.close,
  });
}
