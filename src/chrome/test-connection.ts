import { createSignal } from '../common/signal.ts';
import { ChromeBridgeRequestError, type ChromeConnection, type ChromeEvent } from './connection.ts';

type Parameters = Readonly<Record<string, unknown>>;

/** Responses of the extension, by method. May throw a `ChromeBridgeRequestError`. */
export type RequestAnswers = Readonly<Record<string, (parameters: Parameters) => unknown>>;

export interface TestConnection extends ChromeConnection {
  /** All requests, as "method", or "method command" for a page command. */
  readonly requests: readonly string[];
  emit(name: string, data: unknown): void;
}

const NOTHING = { type: 'array', value: [] };
/** Browser's responses when the app looks for passwords on a page without any. */
export const NO_SECRETS = {
  snapshot: { documents: [], strings: [] },
  result: { deepSerializedValue: { type: 'array', value: [NOTHING, NOTHING] } },
};

/** Creates a connection that responds without an extension and Chrome. */
export function createTestConnection(answers: RequestAnswers): TestConnection {
  const events = createSignal<[ChromeEvent]>(failed);
  const ended = createSignal<[]>(failed);
  const asked: string[] = [];
  let closed = false;
  return {
    info: { chromeVersion: '1', extensionVersion: '1', profileId: 'a'.repeat(8), copy: 'offline' },
    requests: asked,
    get closed() {
      return closed;
    },
    async request(method, parameters = {}, signal) {
      signal?.throwIfAborted();
      if (closed) throw new ChromeBridgeRequestError('extension-disconnected');
      const command = method === 'debugger.send' ? String(parameters.method) : undefined;
      asked.push(command ? `${method} ${command}` : method);
      const answer = answers[command ?? method];
      return answer ? answer(parameters) : {};
    },
    onEvent: events.subscribe,
    onClose: ended.subscribe,
    emit: (name, data) => events.emit({ name, data }),
    close() {
      closed = true;
      ended.emit();
    },
  };
}

function failed(error: unknown): never {
  throw error;
}
