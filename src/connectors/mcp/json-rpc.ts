import { createParser } from 'eventsource-parser';
import { MAX_BODY_BYTES } from '../../common/limit-body.ts';
import { parseJsonObject } from '../../common/records.ts';
import { MAX_TIMER_MS } from '../../common/wait.ts';

/** JSON object that a server has sent. Check it with `isJsonRpcMessage`. */
export type JsonRpcMessage = Readonly<Record<string, unknown>>;

export function isJsonRpcMessage(message: JsonRpcMessage | null): boolean {
  return message?.jsonrpc === '2.0';
}

/** Returns true if the message is the result or error of the request with this id. */
export function isResponseTo(message: JsonRpcMessage | null, id: number | undefined): boolean {
  return (
    message !== null &&
    isJsonRpcMessage(message) &&
    message.id === id &&
    ('result' in message || 'error' in message)
  );
}

/** Where to resume an event stream that ended before the result. */
export interface ResumePoint {
  readonly lastEventId: string;
  /** Delay that the server asks for. */
  readonly waitMs: number;
}

/**
 * Finds the JSON-RPC message in a response body while it arrives. The body is either the message or
 * an event stream. In a stream, the message is the response to the request, or else the last event.
 */
export interface ResponseReader {
  /** Adds a part of the body. Returns true once the response to the request has arrived. */
  read(text: string): boolean;
  /** Call when the connection has ended. Returns undefined if nothing is missing. */
  resumePoint(): ResumePoint | undefined;
  /** Call with the whole body. Returns null if it has no message. */
  end(body: string): JsonRpcMessage | null;
}

const DEFAULT_RESUME_DELAY_MS = 1000;
/** Keeps a server that asks for no delay from being flooded with requests. */
const MIN_RESUME_DELAY_MS = 100;

export function createResponseReader(id: number): ResponseReader {
  let last: JsonRpcMessage | null = null;
  let found = false;
  let lastEventId: string | undefined;
  let waitMs = DEFAULT_RESUME_DELAY_MS;
  const events = createParser({
    // With a limit, the parser copies events out of their chunks. Otherwise, a short event would
    // keep its whole chunk in memory.
    maxBufferSize: MAX_BODY_BYTES,
    onId(eventId) {
      lastEventId = eventId || undefined;
    },
    onRetry(delay) {
      waitMs = Math.min(Math.max(delay, MIN_RESUME_DELAY_MS), MAX_TIMER_MS);
    },
    onEvent({ data }) {
      if (found) return;
      last = parseJsonObject(data);
      found = isResponseTo(last, id);
    },
  });

  function read(text: string): boolean {
    if (!found) events.feed(text);
    return found;
  }

  return {
    read,
    resumePoint() {
      const known = lastEventId;
      // Completes the last event if the server has not sent the empty line after it.
      read('\n\n');
      lastEventId = known;
      const isComplete = last !== null && ('result' in last || 'error' in last);
      return isComplete || known === undefined ? undefined : { lastEventId: known, waitMs };
    },
    end(body) {
      read('\n\n');
      return parseJsonObject(body) ?? last;
    },
  };
}
