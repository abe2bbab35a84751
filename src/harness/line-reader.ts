import { StringDecoder } from 'node:string_decoder';

export interface LineReader {
  write(chunk: Buffer): void;
  /** The text after the last line end, when the stream has ended. */
  rest(): string;
}

/** Gives the lines of a byte stream to the listener, however the chunks cut them; empty ones not. */
export function createLineReader(onLine: (line: string) => void): LineReader {
  const decoder = new StringDecoder('utf8');
  let remainder = '';
  return {
    write(chunk: Buffer): void {
      const lines = `${remainder}${decoder.write(chunk)}`.split(/\r?\n/);
      remainder = lines.pop() ?? '';
      for (const line of lines) if (line !== '') onLine(line);
    },
    rest: () => `${remainder}${decoder.end()}`,
  };
}
