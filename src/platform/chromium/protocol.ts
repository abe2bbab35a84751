import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { createSignal, type Signal, type Unsubscribe } from '../../common/signal.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Command = keyof Commands;
type Event = keyof Events;
type Parameters<Name extends Command> = Commands[Name]['paramsType'];
type Result<Name extends Command> = Commands[Name]['returnType'];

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

/**
 * Limit in bytes. Only a page's own logs or requests can be longer. Such messages are dropped,
 * because one of them could use up the memory of this process.
 */
const MESSAGE_LIMIT = 256 * 1024 * 1024;

/**
 * Connection to the browser's DevTools protocol over a pipe: JSON messages, each followed by a zero
 * byte.
 */
export class ProtocolConnection {
  /** Session with the browser itself, as opposed to one of its pages. */
  readonly browser: ProtocolSession;
  readonly #output: Writable;
  readonly #onListenerError: (error: unknown) => void;
  readonly #sessions = new Map<string | undefined, ProtocolSession>();
  readonly #pending = new Map<number, Pending>();
  #lastId = 0;
  #closed = false;
  #hasResponded = false;

  constructor(input: Readable, output: Writable, onListenerError: (error: unknown) => void) {
    this.#output = output;
    this.#onListenerError = onListenerError;
    this.browser = this.#session(undefined);
    // When the pipe breaks, the end of the browser process is reported elsewhere.
    output.on('error', () => {});
    input.on('error', () => {});
    let unfinished: Buffer[] = [];
    let length = 0;
    const grow = (part: Buffer) => {
      length += part.length;
      if (length <= MESSAGE_LIMIT) unfinished.push(part);
      else unfinished = [];
    };
    input.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        grow(chunk.subarray(start, end));
        if (length <= MESSAGE_LIMIT) this.#receive(Buffer.concat(unfinished).toString());
        unfinished = [];
        length = 0;
        start = end + 1;
      }
      if (start < chunk.length) grow(chunk.subarray(start));
    });
  }

  /** True if the browser has sent anything yet. */
  get hasResponded(): boolean {
    return this.#hasResponded;
  }

  async attach(targetId: string): Promise<ProtocolSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return this.join(sessionId);
  }

  /** Returns a session that the browser has started by itself. */
  join(sessionId: string): ProtocolSession {
    return this.#session(sessionId);
  }

  /** Call when the browser has ended. Rejects all pending and all later commands. */
  close(): void {
    this.#closed = true;
    for (const sessionId of this.#sessions.keys()) this.#end(sessionId);
  }

  send(sessionId: string | undefined, method: string, params: unknown): Promise<unknown> {
    if (this.#closed || !this.#sessions.has(sessionId)) return Promise.reject(goneError(method));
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
    this.#hasResponded = true;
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

  /** Rejects the session's pending commands, because a closed page does not respond. */
  #end(sessionId: string | undefined): void {
    this.#sessions.get(sessionId)?.end();
    this.#sessions.delete(sessionId);
    for (const [id, pending] of this.#pending) {
      if (pending.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      pending.reject(goneError(pending.method));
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
  /** Resolves when the page is closed or the browser has ended. */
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

  send<Name extends Command>(method: Name, ...params: Parameters<Name>): Promise<Result<Name>>;
  send(method: string, ...[params]: readonly unknown[]): Promise<unknown> {
    return this.#connection.send(this.#id, method, params);
  }

  /** Sends a command and ignores its result. It fails if the page closes first, which is normal. */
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

  /** Sends a command that the types do not know. */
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

function goneError(method: string): ProtocolError {
  return new ProtocolError(`${method}: the page or the browser is gone`);
}

function detachedSession(message: Message): string {
  const params = message.params as Protocol.Target.DetachedFromTargetEvent;
  return params.sessionId;
}

/** Trusts the types, because the browser keeps to its protocol. */
function parseMessage(text: string): Message {
  return JSON.parse(text) as Message;
}
