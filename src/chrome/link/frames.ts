/** Chrome's limit for a message to a native messaging host. */
export const CHROME_TO_NATIVE_LIMIT = 64 * 1024 * 1024;
/** Chrome's limit for a message from a host. A longer one would end the connection. */
export const NATIVE_TO_CHROME_LIMIT = 1024 * 1024;
const HEADER_BYTES = 4;

export class FrameTooLargeError extends Error {
  override readonly name = 'FrameTooLargeError';
  readonly size: number;
  readonly limit: number;

  constructor(size: number, limit: number) {
    super(`a frame of ${size} bytes is over the limit of ${limit}`);
    this.size = size;
    this.limit = limit;
  }
}

/** Encodes a value in Chrome's native messaging format: the length, followed by JSON. */
export const encodeFrame = (value: unknown): Buffer =>
  addFrameHeader(Buffer.from(JSON.stringify(value)));

export function addFrameHeader(body: Buffer): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt32LE(body.length);
  return Buffer.concat([header, body]);
}

/** Splits a stream of bytes into frames. */
export class FrameDecoder {
  readonly #limit: number;
  #pieces: Buffer[] = [];
  #bufferedBytes = 0;
  /** The length of the next frame. Undefined until its header has arrived. */
  #wanted: number | undefined;

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Returns the bodies of all frames that are complete now. */
  push(piece: Buffer): readonly Buffer[] {
    this.#pieces.push(piece);
    this.#bufferedBytes += piece.length;
    const bodies: Buffer[] = [];
    for (;;) {
      if (this.#wanted === undefined) {
        if (this.#bufferedBytes < HEADER_BYTES) return bodies;
        const size = this.#take(HEADER_BYTES).readUInt32LE();
        if (size > this.#limit) throw new FrameTooLargeError(size, this.#limit);
        this.#wanted = size;
      }
      if (this.#bufferedBytes < this.#wanted) return bodies;
      bodies.push(this.#take(this.#wanted));
      this.#wanted = undefined;
    }
  }

  /**
   * Joins the pieces only when a frame is complete, so that each byte is copied once or twice at
   * most.
   */
  #take(size: number): Buffer {
    const all = this.#pieces.length === 1 ? this.#pieces[0] : undefined;
    const buffered = all ?? Buffer.concat(this.#pieces, this.#bufferedBytes);
    this.#pieces = buffered.length > size ? [buffered.subarray(size)] : [];
    this.#bufferedBytes -= size;
    return buffered.subarray(0, size);
  }
}
