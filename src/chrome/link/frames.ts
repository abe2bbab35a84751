/** The longest message that Chrome sends. */
export const CHROME_TO_NATIVE_LIMIT = 64 * 1024 * 1024;
/** The longest that it takes: a longer one would end the connection. */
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

/** One value as Chrome writes it to a program: its length, and then its JSON. */
export const encodeFrame = (value: unknown): Buffer =>
  addFrameHeader(Buffer.from(JSON.stringify(value)));

export function addFrameHeader(body: Buffer): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt32LE(body.length);
  return Buffer.concat([header, body]);
}

/** Finds the frames in what arrives, however it is cut. */
export class FrameDecoder {
  readonly #limit: number;
  #pieces: Buffer[] = [];
  #held = 0;
  /** Of the frame that is coming; undefined until its header is there. */
  #wanted: number | undefined;

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Answers the bodies of all frames that are whole now. */
  push(piece: Buffer): readonly Buffer[] {
    this.#pieces.push(piece);
    this.#held += piece.length;
    const bodies: Buffer[] = [];
    for (;;) {
      if (this.#wanted === undefined) {
        if (this.#held < HEADER_BYTES) return bodies;
        const size = this.#take(HEADER_BYTES).readUInt32LE();
        if (size > this.#limit) throw new FrameTooLargeError(size, this.#limit);
        this.#wanted = size;
      }
      if (this.#held < this.#wanted) return bodies;
      bodies.push(this.#take(this.#wanted));
      this.#wanted = undefined;
    }
  }

  /** Joins the pieces only once a frame is whole: each byte is copied once or twice, however many come. */
  #take(size: number): Buffer {
    const all = this.#pieces.length === 1 ? this.#pieces[0] : undefined;
    const held = all ?? Buffer.concat(this.#pieces, this.#held);
    this.#pieces = held.length > size ? [held.subarray(size)] : [];
    this.#held -= size;
    return held.subarray(0, size);
  }
}
