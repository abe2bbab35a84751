import { text } from 'node:stream/consumers';

/** Far more than any response that the app reads into memory. */
export const MAX_BODY_BYTES = 32 * 1024 * 1024;

/** Passes a response body on. Throws if it is too long: an endless one would fill the memory. */
export async function* limitBody(
  body: AsyncIterable<Uint8Array>,
  maxLength = MAX_BODY_BYTES,
  onProgress = () => {},
): AsyncGenerator<Uint8Array> {
  let length = 0;
  for await (const chunk of body) {
    length += chunk.length;
    if (length > maxLength) throw new Error('The response is too long.');
    onProgress();
    yield chunk;
  }
}

/** Returns the text of a response. Throws if it exceeds the limit. */
export async function readText(
  { body }: Response,
  maxLength?: number,
  onProgress?: () => void,
): Promise<string> {
  return body ? text(limitBody(body, maxLength, onProgress)) : '';
}
