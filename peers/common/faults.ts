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
export function cutShort(): Fault {
  return (real) =>
    streamed(real, async function* (content) {
      yield content.subarray(0, Math.ceil(content.length / 2));
      throw new Error('Cut short.');
    });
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
