import { redact } from '../../common/redact.ts';

const MAX_LINES = 50;
const MAX_LINE_LENGTH = 2000;
/** Longer than what is shown, so that no secret is cut in half before it is redacted. */
const MAX_READ_LENGTH = 64 * 1024;
const MAX_EVIDENCE_LENGTH = 20_000;

/** Latest errors of the agent's page. They explain a failed start of its interface. */
export interface PageErrors {
  appendRendererPluginFailureLog(message: string): void;
  readonly lines: readonly string[];
  /** Returns the errors as lines for the log. */
  evidence(): readonly string[];
  /** Call when the page is loaded again. */
  clear(): void;
}

export function createPageErrors(): PageErrors {
  let lines: readonly string[] = [];
  return Object.freeze<PageErrors>({
    appendRendererPluginFailureLog(message) {
      const text = redactForDisplay(message);
      const line = `[stderr] ${text}`;
      if (text !== '' && line !== lines.at(-1)) lines = [...lines, line].slice(-MAX_LINES);
    },
    get lines() {
      return lines;
    },
    evidence: () =>
      lines.length === 0 ? [] : lines.join('\n').slice(-MAX_EVIDENCE_LENGTH).split(/\r?\n/),
    clear() {
      lines = [];
    },
  });
}

/** Removes secrets from a page's text and shortens it, for the user and the log. */
export function redactForDisplay(text: string): string {
  return redact(text.slice(0, MAX_READ_LENGTH)).slice(0, MAX_LINE_LENGTH).trim();
}
