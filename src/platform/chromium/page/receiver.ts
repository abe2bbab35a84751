import type { MessagePart, ProcessMessage } from '../bridge-channel.ts';
import { encodePlainData, splitText, unpackParts } from '../plain-data.ts';
import type { PlainPart } from '../plain-data-reader.ts';

/**
 * Passes messages of the process on to the page's own world. A response comes with the ID of its
 * request.
 */
export interface Receiver {
  receive(text: string, requestId?: number): void;
  /** Fetches a message that is too large for `receive`. */
  fetchContent(address: string, requestId?: number): void;
  refuse(request: number, reason: string): void;
}

export function createReceiver(port: MessagePort): Receiver {
  let messages = 0;
  /**
   * Resolves when all earlier large messages have arrived. Pushes wait for it to keep their order.
   */
  let earlierFetches: Promise<unknown> = Promise.resolve();

  /** Returns a function that passes on the parts of one message. */
  function createPass(): (part: PlainPart) => void {
    messages += 1;
    const message = messages;
    return ({ name, content }) => {
      const part: MessagePart = { message, name, content };
      port.postMessage(part, typeof content === 'string' ? [] : [content.buffer]);
    };
  }

  function receive(text: string, requestId?: number): void {
    const pass = () => splitText(text).forEach(createPass());
    if (requestId === undefined) void earlierFetches.then(pass);
    else pass();
  }

  function refuse(id: number, message: string): void {
    const refusal: ProcessMessage = { type: 'refusal', id, message };
    receive(encodePlainData(refusal), id);
  }

  return {
    receive,
    refuse,
    fetchContent(address, requestId) {
      const before = earlierFetches;
      const pass = createPass();
      async function fetchAll(): Promise<void> {
        for await (const part of unpackParts(await openContent(address))) {
          // The page handles the message when its last part arrives.
          if (part.name === '' && requestId === undefined) await before;
          pass(part);
        }
      }
      earlierFetches = fetchAll().then(
        () => before,
        (error) => {
          if (requestId === undefined) console.error(error);
          else refuse(requestId, `The response did not arrive: ${error}`);
          return before;
        },
      );
    },
  };
}

/** Returns a function that reads the given number of bytes from the address. */
async function openContent(address: string): Promise<(length: number) => Promise<Uint8Array>> {
  // The page may have a `<base>` element, so a relative address would not work.
  const { ok, status, body } = await fetch(location.origin + address);
  if (!ok || !body) throw new Error(`status ${status}`);
  const reader = body.getReader({ mode: 'byob' });
  return async (length) => {
    let buffer = new ArrayBuffer(length);
    for (let filled = 0; filled < length; ) {
      const { value } = await reader.read(new Uint8Array(buffer, filled));
      if (!value?.length) throw new Error('the connection broke off');
      buffer = value.buffer;
      filled += value.length;
    }
    return new Uint8Array(buffer);
  };
}
