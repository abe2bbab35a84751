import { appendFile, mkdir, truncate } from 'node:fs/promises';
import { dirname } from 'node:path';
import { createDiagnosticRedactor } from '../common/diagnostic-redactor.ts';
import { describeError } from '../common/errors.ts';
import { unlessMissing } from '../common/files.ts';

const TAIL_LENGTH = 200;
const MAX_LINE_LENGTH = 64 * 1024;
/**
 * Number of characters that are removed before the cut in a long line. They may be the start of a
 * secret, which could no longer be recognized.
 */
const MAX_SECRET_LENGTH = 1024;

/** Writes harness.log, the log file for all components, and keeps its latest lines in memory. */
export interface HarnessLog {
  write(line: string): void;
  /** Returns the latest lines, redacted and without timestamps. */
  tail(): readonly string[];
  /**
   * Replaces this text with "[REDACTED]" in all later lines. Call for each secret that the app gives
   * to the harness or gets from it. Does nothing if it is undefined.
   */
  hide(secret: string | undefined): void;
  /** Returns all hidden texts, including secrets that are no longer valid. */
  secrets(): readonly string[];
  /** Adds the time since this call to all later lines in the file. */
  startClock(): void;
  /** Resolves when all lines so far are in the file. Rejects if they could not be written. */
  flush(): Promise<void>;
  /** Deletes all lines so far. Rejects if the file could not be emptied. */
  erase(): Promise<void>;
}

export function createHarnessLog(path: string, echo: boolean): HarnessLog {
  const lines: string[] = [];
  const secrets = new Set<string>();
  let redact = createDiagnosticRedactor({ secrets: [] });
  let clockStart: number | undefined;
  let unwritten = '';
  let written = Promise.resolve();

  /** Does not keep the file open, so that its folder can be moved or deleted after a `flush`. */
  async function writeAll(): Promise<void> {
    const text = unwritten;
    unwritten = '';
    await mkdir(dirname(path), { recursive: true });
    await appendFile(path, text);
  }

  function append(text: string): void {
    const scheduled = unwritten !== '';
    unwritten += text;
    if (scheduled) return;
    written = written.catch(() => undefined).then(writeAll);
    written.catch((error: unknown) => {
      console.warn(`[desktop] harness.log could not be written (${path}): ${describeError(error)}`);
    });
  }

  return Object.freeze({
    write(line: string): void {
      const clean = redactLine(line);
      lines.push(clean);
      if (lines.length > TAIL_LENGTH) lines.shift();
      const stamped = stampLog(clean);
      append(`${stamped}\n`);
      if (echo) console.log(stamped);
    },
    tail: () => [...lines],
    hide(secret: string | undefined): void {
      if (!secret || secrets.has(secret)) return;
      secrets.add(secret);
      redact = createDiagnosticRedactor({ secrets: [...secrets] });
    },
    secrets: () => [...secrets],
    startClock(): void {
      clockStart = performance.now();
    },
    flush: () => written,
    async erase(): Promise<void> {
      lines.length = 0;
      written = written.catch(() => undefined).then(() => unlessMissing(truncate(path)));
      await written;
    },
  });

  function redactLine(line: string): string {
    const clean = redact(line.slice(0, MAX_LINE_LENGTH));
    if (line.length <= MAX_LINE_LENGTH) return clean;
    return `${clean.slice(0, -MAX_SECRET_LENGTH)}… (${line.length} characters)`;
  }

  /** Keeps a line break at the start of the line, which separates launches in the file. */
  function stampLog(line: string): string {
    const elapsed = clockStart === undefined ? '' : `+${timeSince(clockStart)}ms `;
    const stamp = `[${new Date().toISOString()}] ${elapsed}`;
    return line.startsWith('\n') ? `\n${stamp}${line.slice(1)}` : `${stamp}${line}`;
  }
}

function timeSince(clockStart: number): string {
  return String(Math.round(performance.now() - clockStart)).padStart(5);
}
