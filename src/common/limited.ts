/** Far more than any answer that the app reads whole. */
const LONGEST_BODY = 32 * 1024 * 1024;

/** Passes a server's answer on, and breaks off one without end: it would fill the memory. */
export async function* limited(body: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let length = 0;
  for await (const chunk of body) {
    length += chunk.length;
    if (length > LONGEST_BODY) throw new Error('The answer is too long.');
    yield chunk;
  }
}
