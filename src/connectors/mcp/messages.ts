import { createParser } from 'eventsource-parser';
import { LONGEST_BODY } from '../../common/limited.ts';
import { parseJsonObject } from '../../common/records.ts';

/** A JSON-RPC message, or what a server sent in the place of one. */
export type Message = Readonly<Record<string, unknown>>;

export function isJsonRpcMessage(message: Message | null): boolean {
  return message?.jsonrpc === '2.0';
}

/** Whether the message ends the request: a result or an error, with the request's own id. */
export function answersRequest(message: Message | null, id: number | undefined): boolean {
  return (
    message !== null &&
    isJsonRpcMessage(message) &&
    message.id === id &&
    ('result' in message || 'error' in message)
  );
}

/**
 * Finds the message in a server's answer while that comes: all of its body, or one of its events. That is
 * the one that ends the request, since others may follow it; without one, the last.
 */
export interface AnswerReader {
  /** Answers whether the message that ends the request is there by now. */
  read(piece: string): boolean;
  /** After the last piece. */
  end(body: string): Message | null;
}

export function createAnswerReader(id: number): AnswerReader {
  let last: Message | null = null;
  let found = false;
  const events = createParser({
    // No event is longer than an answer may be. Without a bound, a short one holds all of its piece.
    maxBufferSize: LONGEST_BODY,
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
    end(body) {
      // An empty line ends the last event, whether or not the server has sent one.
      read('\n\n');
      return parseJsonObject(body) ?? last;
    },
  };
}
