import { text } from 'node:stream/consumers';

/** Far more than any answer that the app reads whole. */
export const MAX_BODY_BYTES = 32 * 1024 * 1024;

/** Passes a server's answer on, and breaks off one without end: it would fill the memory. */
export async function* limitBody(
  body: AsyncIterable<Uint8Array>,
  longest = MAX_BODY_BYTES,
): AsyncGenerator<Uint8Array> {
  let length = 0;
  for await (const chunk of body) {
    length += chunk.length;
    if (length > longest) throw new Error('The answer is too long.');
    yield chunk;
  }
}

/** A response's whole text. */
export async function readText({ body }: Response, longest?: number): Promise<string> {
  return body ? text(limitBody(body, longest)) : '';
}
