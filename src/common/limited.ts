import { text } from 'node:stream/consumers';

/** Far more than any answer that the app reads whole. */
export const LONGEST_BODY = 32 * 1024 * 1024;

/** Passes a server's answer on, and breaks off one without end: it would fill the memory. */
export async function* limited(
  body: AsyncIterable<Uint8Array>,
  longest = LONGEST_BODY,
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
  return body ? text(limited(body, longest)) : '';
}
