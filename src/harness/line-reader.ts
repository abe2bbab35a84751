import { StringDecoder } from 'node:string_decoder';

/**
 * What comes after this much without a line end is a dump, and is dropped until the next one. A
 * report of many failed plugins is one line, and must still be read whole.
 */
const LONGEST_LINE = 4 * 1024 * 1024;

export interface LineReader {
  write(chunk: Buffer): void;
  /** The text after the last line end, when the stream has ended. */
  rest(): string;
}

/** Gives the lines of a byte stream to the listener, however the chunks cut them; empty ones not. */
export function createLineReader(onLine: (line: string) => void): LineReader {
  const decoder = new StringDecoder('utf8');
  let line = '';
  return {
    write(chunk: Buffer): void {
      const [first = '', ...others] = decoder.write(chunk).split('\n');
      grow(first);
      for (const next of others) {
        const whole = line.endsWith('\r') ? line.slice(0, -1) : line;
        if (whole !== '') onLine(whole);
        line = '';
        grow(next);
      }
    },
    rest: () => `${line}${decoder.end()}`,
  };

  function grow(text: string): void {
    line += text.slice(0, LONGEST_LINE - line.length);
  }
}
