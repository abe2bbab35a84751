import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { createSignal, type Signal, type Unsubscribe } from '../../common/signal.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Command = keyof Commands;
type Event = keyof Events;
type Parameters<Name extends Command> = Commands[Name]['paramsType'];
type Answer<Name extends Command> = Commands[Name]['returnType'];

/** The browser refused a command, or is gone. */
export class ProtocolError extends Error {
  override readonly name = 'ProtocolError';
}

interface Message {
  readonly id?: number;
  readonly sessionId?: string;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

interface Pending {
  readonly sessionId: string | undefined;
  readonly method: string;
  readonly resolve: (result: unknown) => void;
  readonly reject: (error: ProtocolError) => void;
}

/** Only what a page logs or sends can be longer. It is dropped, or one line could end the process. */
const LONGEST_MESSAGE = 256 * 1024 * 1024;

/** The browser's end of the line: JSON texts, each ended by a zero byte, in their order. */
export class ProtocolConnection {
  /** The browser itself, as opposed to one of its pages. */
  readonly browser: ProtocolSession;
  readonly #output: Writable;
  readonly #onListenerError: (error: unknown) => void;
  readonly #sessions = new Map<string | undefined, ProtocolSession>();
  readonly #pending = new Map<number, Pending>();
  #lastId = 0;
  #closed = false;

  constructor(input: Readable, output: Writable, onListenerError: (error: unknown) => void) {
    this.#output = output;
    this.#onListenerError = onListenerError;
    this.browser = this.#session(undefined);
    // A broken line is told by the end of the process.
    output.on('error', () => {});
    input.on('error', () => {});
    let unfinished: Buffer[] = [];
    let length = 0;
    const grow = (part: Buffer) => {
      length += part.length;
      if (length <= LONGEST_MESSAGE) unfinished.push(part);
      else unfinished = [];
    };
    input.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        grow(chunk.subarray(start, end));
        if (length <= LONGEST_MESSAGE) this.#receive(Buffer.concat(unfinished).toString());
        unfinished = [];
        length = 0;
        start = end + 1;
      }
      if (start < chunk.length) grow(chunk.subarray(start));
    });
  }

  async attach(targetId: string): Promise<ProtocolSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return this.join(sessionId);
  }

  /** A session that the browser has begun by itself. */
  join(sessionId: string): ProtocolSession {
    return this.#session(sessionId);
  }

  /** Nothing more will come: fails what waits and whatever is sent later. */
  close(): void {
    this.#closed = true;
    for (const sessionId of this.#sessions.keys()) this.#end(sessionId);
  }

  send(sessionId: string | undefined, method: string, params: unknown): Promise<unknown> {
    if (this.#closed || !this.#sessions.has(sessionId)) return Promise.reject(gone(method));
    this.#lastId += 1;
    const id = this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { sessionId, method, resolve, reject });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  #session(id: string | undefined): ProtocolSession {
    const session = new ProtocolSession(this, id, this.#onListenerError);
    this.#sessions.set(id, session);
    return session;
  }

  #receive(text: string): void {
    const message = parseMessage(text);
    if (message.id !== undefined) {
      const pending = this.#pending.get(message.id);
      this.#pending.delete(message.id);
      if (message.error) {
        pending?.reject(new ProtocolError(`${pending.method}: ${message.error.message}`));
      } else pending?.resolve(message.result);
    } else if (message.method) {
      this.#sessions.get(message.sessionId)?.receive(message.method, message.params);
      if (message.method === 'Target.detachedFromTarget') this.#end(detachedSession(message));
    }
  }

  /** A page that closes answers nothing any more. */
  #end(sessionId: string | undefined): void {
    this.#sessions.get(sessionId)?.end();
    this.#sessions.delete(sessionId);
    for (const [id, pending] of this.#pending) {
      if (pending.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      pending.reject(gone(pending.method));
    }
  }
}

/** The commands and events of one page, or of the browser itself. */
export class ProtocolSession {
  readonly #connection: ProtocolConnection;
  readonly #id: string | undefined;
  readonly #onListenerError: (error: unknown) => void;
  readonly #signals = new Map<string, Signal<[unknown]>>();
  readonly #events: Signal<[method: string, parameters: unknown]>;
  readonly #ended = Promise.withResolvers<void>();
  /** Settles when the page is closed, or the browser gone. */
  readonly ended: Promise<void> = this.#ended.promise;

  constructor(
    connection: ProtocolConnection,
    id: string | undefined,
    onListenerError: (error: unknown) => void,
  ) {
    this.#connection = connection;
    this.#id = id;
    this.#onListenerError = onListenerError;
    this.#events = createSignal(onListenerError);
  }

  send<Name extends Command>(method: Name, ...params: Parameters<Name>): Promise<Answer<Name>>;
  send(method: string, ...[params]: readonly unknown[]): Promise<unknown> {
    return this.#connection.send(this.#id, method, params);
  }

  /** Sends what may come too late: a page can close, or move on, at any moment. */
  tell<Name extends Command>(method: Name, ...params: Parameters<Name>): void {
    this.send(method, ...params).catch(() => {});
  }

  on<Name extends Event>(event: Name, listener: (...params: Events[Name]) => void): Unsubscribe;
  on(event: string, listener: (params: unknown) => void): Unsubscribe {
    let signal = this.#signals.get(event);
    if (!signal) {
      signal = createSignal<[unknown]>(this.#onListenerError);
      this.#signals.set(event, signal);
    }
    return signal.subscribe(listener);
  }

  /** For those who bring methods of their own. */
  sendAny(method: string, params: unknown): Promise<unknown> {
    return this.#connection.send(this.#id, method, params);
  }

  onAny(listener: (method: string, params: unknown) => void): Unsubscribe {
    return this.#events.subscribe(listener);
  }

  detach(): void {
    if (this.#id) this.#connection.browser.tell('Target.detachFromTarget', { sessionId: this.#id });
  }

  end(): void {
    this.#ended.resolve();
  }

  receive(method: string, params: unknown): void {
    this.#events.emit(method, params);
    this.#signals.get(method)?.emit(params);
  }
}

function gone(method: string): ProtocolError {
  return new ProtocolError(`${method}: the page or the browser is gone`);
}

function detachedSession(message: Message): string {
  const params = message.params as Protocol.Target.DetachedFromTargetEvent;
  return params.sessionId;
}

/** The browser keeps to its protocol, whose types hold from here on. */
function parseMessage(text: string): Message {
  return JSON.parse(text) as Message;
}
