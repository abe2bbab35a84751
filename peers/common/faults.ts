import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { type Answer, encode, isStreamed, type Pieces } from './stand-in.ts';

/** Scenarios that any route can play: they take its real answer, and bring it badly. */
type Fault = (real: Answer) => Answer | Promise<Answer>;

export const unavailable: Answer = { status: 503, body: '<h1>Service unavailable</h1>' };

/** What was asked for is done, but its answer takes so long. */
export function late(pauseMs: number): Fault {
  return async (real) => {
    await wait(pauseMs);
    return real;
  };
}

/** Slowly, with a pause before each piece. */
export function inPieces(count: number, pauseMs: number): Fault {
  return (real) =>
    streamed(real, async function* (content) {
      const length = Math.ceil(content.length / count);
      for (let start = 0; start < content.length; start += length) {
        await wait(pauseMs);
        yield content.subarray(start, start + length);
      }
    });
}

/** The connection ends in the middle of the answer. */
export const cutShort: Fault = (real) =>
  streamed(real, async function* (content) {
    yield content.subarray(0, Math.ceil(content.length / 2));
    // That half is to arrive.
    await wait(50);
    throw new Error('Cut short.');
  });

/** What was asked for is done, but the connection ends without a word of it. */
export const lost: Fault = (real) =>
  // biome-ignore lint/correctness/useYield: it has nothing to say.
  streamed(real, async function* () {
    throw new Error('Lost.');
  });

/** After half of the answer nothing comes any more. */
export const stalled: Fault = (real) =>
  streamed(real, async function* (content) {
    yield content.subarray(0, Math.ceil(content.length / 2));
    await new Promise(() => {});
  });

/** For `take` of a scenario: a pause before each piece of the body. */
export function slowly(pauseMs: number): (content: Readable) => Readable {
  async function* pieces(content: Readable): Pieces {
    for await (const piece of content) {
      await wait(pauseMs);
      yield piece;
    }
  }
  return (content) => Readable.from(pieces(content));
}

function streamed(real: Answer, send: (content: Buffer) => Pieces): Answer {
  const { type, content } = encode(real.body);
  if (isStreamed(content)) return real;
  return {
    ...real,
    headers: { 'content-type': type, ...real.headers },
    body: send(Buffer.from(content)),
  };
}
