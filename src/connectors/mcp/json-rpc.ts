import { createParser } from 'eventsource-parser';
import { MAX_BODY_BYTES } from '../../common/limit-body.ts';
import { parseJsonObject } from '../../common/records.ts';
import { MAX_TIMER_MS } from '../../common/wait.ts';

/** A JSON-RPC message, or what a server sent in the place of one. */
export type JsonRpcMessage = Readonly<Record<string, unknown>>;

export function isJsonRpcMessage(message: JsonRpcMessage | null): boolean {
  return message?.jsonrpc === '2.0';
}

/** Whether the message ends the request: a result or an error, with the request's own id. */
export function answersRequest(message: JsonRpcMessage | null, id: number | undefined): boolean {
  return (
    message !== null &&
    isJsonRpcMessage(message) &&
    message.id === id &&
    ('result' in message || 'error' in message)
  );
}

/** Where a server goes on with an answer that it has broken off. */
export interface ResumePoint {
  readonly lastEventId: string;
  /** As long as the server wants nobody to ask. */
  readonly waitMs: number;
}

/**
 * Finds the message in a server's answer while that comes: all of its body, or one of its events. That is
 * the one that ends the request, since others may follow it; without one, the last.
 */
export interface ResponseReader {
  /** Answers whether the message that ends the request is there by now. */
  read(piece: string): boolean;
  /** After a connection has ended: nothing when there is no more to come. */
  resumePoint(): ResumePoint | undefined;
  /** After the last piece. */
  end(body: string): JsonRpcMessage | null;
}

const SHORTEST_GAP_MS = 1000;

export function createResponseReader(id: number): ResponseReader {
  let last: JsonRpcMessage | null = null;
  let found = false;
  let lastEventId: string | undefined;
  let waitMs = SHORTEST_GAP_MS;
  const events = createParser({
    // No event is longer than an answer may be. Without a bound, a short one holds all of its piece.
    maxBufferSize: MAX_BODY_BYTES,
    onId(eventId) {
      lastEventId = eventId || undefined;
    },
    onRetry(delay) {
      waitMs = Math.min(Math.max(delay, SHORTEST_GAP_MS), MAX_TIMER_MS);
    },
    onEvent({ data }) {
      if (found) return;
      last = parseJsonObject(data);
      found = answersRequest(last, id);
    },
  });

  function read(piece: string): boolean {
    if (!found) events.feed(piece);
    return found;
  }

  return {
    read,
    resumePoint() {
      const known = lastEventId;
      // An empty line ends the last event, whether or not the server has sent one.
      read('\n\n');
      lastEventId = known;
      const isOver = last !== null && ('result' in last || 'error' in last);
      return isOver || known === undefined ? undefined : { lastEventId: known, waitMs };
    },
    end(body) {
      read('\n\n');
      return parseJsonObject(body) ?? last;
    },
  };
}
