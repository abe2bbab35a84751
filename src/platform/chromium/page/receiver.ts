import type { MessagePart, ProcessMessage } from '../bridge-channel.ts';
import { encodePlainData, splitText, unpackParts } from '../plain-data.ts';
import type { PlainPart } from '../plain-data-reader.ts';

/** Passes on to the page what the process tells it. An answer comes with the number of its request. */
export interface Receiver {
  receive(text: string, answered?: number): void;
  /** What is too large to be told. */
  fetchContent(address: string, answered?: number): void;
  refuse(request: number, reason: string): void;
}

export function createReceiver(port: MessagePort): Receiver {
  let messages = 0;
  /** Settles when all that was lent so far has come. A list would else come after the news of it. */
  let lent: Promise<unknown> = Promise.resolve();

  /** For the parts of one message. */
  function createPass(): (part: PlainPart) => void {
    messages += 1;
    const message = messages;
    return ({ name, content }) => {
      const part: MessagePart = { message, name, content };
      port.postMessage(part, typeof content === 'string' ? [] : [content.buffer]);
    };
  }

  function receive(text: string, answered?: number): void {
    const pass = () => splitText(text).forEach(createPass());
    if (answered === undefined) void lent.then(pass);
    else pass();
  }

  function refuse(id: number, message: string): void {
    const refusal: ProcessMessage = { type: 'refusal', id, message };
    receive(encodePlainData(refusal), id);
  }

  return {
    receive,
    refuse,
    fetchContent(address, answered) {
      const before = lent;
      const pass = createPass();
      async function fetchAll(): Promise<void> {
        for await (const part of unpackParts(await openLoan(address))) {
          // With its last part the page has it.
          if (part.name === '' && answered === undefined) await before;
          pass(part);
        }
      }
      lent = fetchAll().then(
        () => before,
        (error) => {
          if (answered === undefined) console.error(error);
          else refuse(answered, `The answer did not arrive: ${error}`);
          return before;
        },
      );
    },
  };
}

/** Answers how to read so many bytes of it, each time into memory of that size. */
async function openLoan(address: string): Promise<(length: number) => Promise<Uint8Array>> {
  // The page may have set another base for its addresses.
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
