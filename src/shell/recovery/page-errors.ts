import { redact } from '../../common/redact.ts';

const MOST_LINES = 50;
const LONGEST_LINE = 2000;
/** Far behind the cut, so that no half of a secret is left that nothing would know for one. */
const LONGEST_READ = 64 * 1024;
const LONGEST_EVIDENCE = 20_000;

/** The latest errors of the agent's page: why its interface did not start, should it not. */
export interface PageErrors {
  appendRendererPluginFailureLog(message: string): void;
  readonly lines: readonly string[];
  /** As lines for the log. */
  evidence(): readonly string[];
  /** For a page that is loaded anew. */
  clear(): void;
}

export function createPageErrors(): PageErrors {
  let lines: readonly string[] = [];
  return Object.freeze<PageErrors>({
    appendRendererPluginFailureLog(message) {
      const text = redactForDisplay(message);
      const line = `[stderr] ${text}`;
      if (text !== '' && line !== lines.at(-1)) lines = [...lines, line].slice(-MOST_LINES);
    },
    get lines() {
      return lines;
    },
    evidence: () =>
      lines.length === 0 ? [] : lines.join('\n').slice(-LONGEST_EVIDENCE).split(/\r?\n/),
    clear() {
      lines = [];
    },
  });
}

/** What a page has said, for a person and for the log. */
export function redactForDisplay(text: string): string {
  return redact(text.slice(0, LONGEST_READ)).slice(0, LONGEST_LINE).trim();
}
