import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { encodeBody, isStreamed, type ResponseChunks, type StandInResponse } from './stand-in.ts';

/** Scenarios that any route can play: they take its real answer, and bring it badly. */
type Fault = (real: StandInResponse) => StandInResponse | Promise<StandInResponse>;

export const unavailable: StandInResponse = { status: 503, body: '<h1>Service unavailable</h1>' };

/** What was asked for is done, but its answer takes so long. */
export function delayed(pauseMs: number): Fault {
  return async (real) => {
    await wait(pauseMs);
    return real;
  };
}

/** Slowly, with a pause before each piece. */
export function inChunks(count: number, pauseMs: number): Fault {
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
export const truncated: Fault = (real) =>
  streamed(real, async function* (content) {
    yield content.subarray(0, Math.ceil(content.length / 2));
    // That half is to arrive.
    await wait(50);
    throw new Error('Cut short.');
  });

/** What was asked for is done, but the connection ends without a word of it. */
export const disconnected: Fault = (real) =>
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
export function throttled(pauseMs: number): (content: Readable) => Readable {
  async function* pieces(content: Readable): ResponseChunks {
    for await (const piece of content) {
      await wait(pauseMs);
      yield piece;
    }
  }
  return (content) => Readable.from(pieces(content));
}

function streamed(
  real: StandInResponse,
  send: (content: Buffer) => ResponseChunks,
): StandInResponse {
  const { type, content } = encodeBody(real.body);
  if (isStreamed(content)) return real;
  return {
    ...real,
    headers: { 'content-type': type, ...real.headers },
    body: send(Buffer.from(content)),
  };
}
