import { StringDecoder } from 'node:string_decoder';

/**
 * Characters after this limit are dropped until the next line break. A report of many failed
 * plugins is one line and must fit.
 */
const MAX_LINE_LENGTH = 4 * 1024 * 1024;

export interface LineReader {
  write(chunk: Buffer): void;
  /** Returns the text after the last line break. Call when the stream has ended. */
  rest(): string;
}

/** Splits a byte stream into lines and passes them to the listener. Skips empty lines. */
export function createLineReader(onLine: (line: string) => void): LineReader {
  const decoder = new StringDecoder('utf8');
  let line = '';
  return {
    write(chunk: Buffer): void {
      const [first = '', ...others] = decoder.write(chunk).split('\n');
      append(first);
      for (const next of others) {
        const whole = line.endsWith('\r') ? line.slice(0, -1) : line;
        if (whole !== '') onLine(whole);
        line = '';
        append(next);
      }
    },
    rest: () => `${line}${decoder.end()}`,
  };

  function append(text: string): void {
    line += text.slice(0, MAX_LINE_LENGTH - line.length);
  }
}
