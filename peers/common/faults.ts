import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { encodeBody, isStreamed, type ResponseChunks, type StandInResponse } from './stand-in.ts';

/** Spoils the real response of a route, for scenarios. */
type Fault = (real: StandInResponse) => StandInResponse | Promise<StandInResponse>;

export const unavailable: StandInResponse = { status: 503, body: '<h1>Service unavailable</h1>' };

/** Delays the response. The request has taken effect by then. */
export function delayed(pauseMs: number): Fault {
  return async (real) => {
    await wait(pauseMs);
    return real;
  };
}

/** Sends the response in this number of pieces, with a pause before each. */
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

/** Disconnects in the middle of the response. */
export const truncated: Fault = (real) =>
  streamed(real, async function* (content) {
    yield content.subarray(0, Math.ceil(content.length / 2));
    // The client must receive the first half.
    await wait(50);
    throw new Error('Cut short.');
  });

/** Disconnects without a response. The request has taken effect by then. */
export const disconnected: Fault = (real) =>
  // biome-ignore lint/correctness/useYield: the stream only fails.
  streamed(real, async function* () {
    throw new Error('Lost.');
  });

/** Sends half of the response, and then keeps the connection open. */
export const stalled: Fault = (real) =>
  streamed(real, async function* (content) {
    yield content.subarray(0, Math.ceil(content.length / 2));
    await new Promise(() => {});
  });

/** Returns a function for a scenario's `take`, which pauses before each piece of the body. */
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
