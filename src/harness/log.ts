import { appendFile, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { describeError } from '../common/errors.ts';
import { redact } from '../common/redact.ts';
import { redactUrlTokens } from './launch-line.ts';

const TAIL_LENGTH = 200;
const LONGEST_LINE = 64 * 1024;
/** Where a line is cut, half a secret may stand, which nothing knows for one any more. */
const LONGEST_SECRET = 1024;

/** harness.log, where the lines of every component end up, and the latest of them in memory. */
export interface HarnessLog {
  write(line: string): void;
  /** The latest lines, redacted, without their time. */
  tail(): readonly string[];
  /** Takes this text, when there is one, out of every line from now on. */
  hide(secret: string | undefined): void;
  /** All that it hides: the secrets of this run, those that no longer hold too. */
  secrets(): readonly string[];
  /** From now on each line in the file tells how long after this moment it came. */
  startClock(): void;
  /** Settles when every line so far is in the file, and rejects when they could not be written. */
  flush(): Promise<void>;
}

export function createHarnessLog(path: string, echo: boolean): HarnessLog {
  const lines: string[] = [];
  const secrets = new Set<string>();
  let clock: number | undefined;
  let waiting = '';
  let written = Promise.resolve();

  /** No handle stays open, so that the folder can be moved or deleted after a `flush`. */
  async function writeWaiting(): Promise<void> {
    const text = waiting;
    waiting = '';
    await mkdir(dirname(path), { recursive: true });
    await appendFile(path, text);
  }

  function append(text: string): void {
    const scheduled = waiting !== '';
    waiting += text;
    if (scheduled) return;
    written = written.catch(() => undefined).then(writeWaiting);
    written.catch((error: unknown) => {
      console.warn(`[desktop] harness.log could not be written (${path}): ${describeError(error)}`);
    });
  }

  return Object.freeze({
    write(line: string): void {
      const clean = cleaned(line);
      lines.push(clean);
      if (lines.length > TAIL_LENGTH) lines.shift();
      const stamped = stampLog(clean);
      append(`${stamped}\n`);
      if (echo) console.log(stamped);
    },
    tail: () => [...lines],
    hide(secret: string | undefined): void {
      if (secret) secrets.add(secret);
    },
    secrets: () => [...secrets],
    startClock(): void {
      clock = performance.now();
    },
    flush: () => written,
  });

  function cleaned(line: string): string {
    const clean = redact(redactUrlTokens(withoutSecrets(line.slice(0, LONGEST_LINE))));
    if (line.length <= LONGEST_LINE) return clean;
    return `${clean.slice(0, -LONGEST_SECRET)}… (${line.length} characters)`;
  }

  function withoutSecrets(line: string): string {
    return [...secrets].reduce((text, secret) => text.replaceAll(secret, '[REDACTED]'), line);
  }

  /** A line break in front stays there: it sets a new launch apart in the file. */
  function stampLog(line: string): string {
    const elapsed = clock === undefined ? '' : `+${sinceClock(clock)}ms `;
    const stamp = `[${new Date().toISOString()}] ${elapsed}`;
    return line.startsWith('\n') ? `\n${stamp}${line.slice(1)}` : `${stamp}${line}`;
  }
}

function sinceClock(clock: number): string {
  return String(Math.round(performance.now() - clock)).padStart(5);
}
