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
 * the one that ends the request, since others may follow it; without one, the last. The work is done
 * piece by piece, because a hostile answer holds millions of events.
 */
export interface AnswerReader {
  /** Answers whether the message that ends the request is there by now. */
  read(piece: string): boolean;
  /** After the last piece. */
  end(body: string): Message | null;
}

export function createAnswerReader(id: number): AnswerReader {
  /** Of the line that has not ended yet. */
  let begun: string[] = [];
  /** The next piece may begin with the second half of this line's end. */
  let afterReturn = false;
  /** Of the event that has not ended yet. */
  let data: string[] = [];
  let last: Message | null = null;
  let found = false;

  function takeLine(line: string): void {
    if (line.startsWith('data:')) {
      data.push(line.slice(line.startsWith('data: ') ? 'data: '.length : 'data:'.length));
    } else if (line === '' && data.length > 0) {
      last = parseJsonObject(data.join('\n'));
      found = answersRequest(last, id);
      data = [];
    }
  }

  function read(piece: string): boolean {
    if (found || piece === '') return found;
    const text = afterReturn && piece.startsWith('\n') ? piece.slice(1) : piece;
    afterReturn = piece.endsWith('\r');
    const lines = text.replaceAll('\r\n', '\n').replaceAll('\r', '\n').split('\n');
    begun.push(lines.shift() ?? '');
    for (const line of lines) {
      takeLine(begun.join(''));
      if (found) return true;
      begun = [line];
    }
    return false;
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
