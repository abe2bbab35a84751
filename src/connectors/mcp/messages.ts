import { parseJsonObject } from '../../common/records.ts';

/** A JSON-RPC message, or what a server sent in the place of one. */
export type Message = Readonly<Record<string, unknown>>;

export function isJsonRpcMessage(message: Message | null): boolean {
  return message?.jsonrpc === '2.0';
}

/** Whether the message ends the request: a result or an error, with the request's own id. */
export function answersRequest(message: Message | null, id: number): boolean {
  return (
    message !== null &&
    isJsonRpcMessage(message) &&
    message.id === id &&
    ('result' in message || 'error' in message)
  );
}

/**
 * The message in a server's answer: all of the body, or one of its events. That is the one that ends
 * the request, since others may follow it; without one, the last.
 */
export function parseJsonRpcBody(body: string, id: number): Message | null {
  const whole = parseJsonObject(body);
  if (whole) return whole;
  let last: Message | null = null;
  for (const data of eventsIn(body)) {
    last = parseJsonObject(data);
    if (answersRequest(last, id)) return last;
  }
  return last;
}

/** The data of each event, whether or not an empty line ends the last one. */
function* eventsIn(body: string): Generator<string> {
  let data: string[] = [];
  for (const line of [...body.split(LINE_END), '']) {
    const text = dataIn(line);
    if (text !== undefined) data.push(text);
    if (line !== '' || data.length === 0) continue;
    yield data.join('\n');
    data = [];
  }
}

/** The data of one event, without the empty line that ends it. */
export function eventData(event: string): string {
  return event
    .split(LINE_END)
    .map(dataIn)
    .filter((text) => text !== undefined)
    .join('\n');
}

const LINE_END = /\r\n|\r|\n/;

function dataIn(line: string): string | undefined {
  if (!line.startsWith('data:')) return undefined;
  return line.slice(line.startsWith('data: ') ? 'data: '.length : 'data:'.length);
}
