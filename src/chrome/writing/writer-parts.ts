import type { ChromeOperations } from '../session/operations.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import type { AuthorizeWrite } from './write-gate.ts';

/** What every way to write on a page stands on. */
export interface ChromeWriterParts {
  readonly host: ChromeTabHost;
  readonly authorize: AuthorizeWrite;
  readonly operations: Pick<ChromeOperations, 'aim'>;
}

const LONGEST_INPUT = 200;

/** What a person is shown of a text, in one line. */
export function shownInput(text: string): string {
  const line = text.replace(/\s+/g, ' ');
  return line.length > LONGEST_INPUT ? `${line.slice(0, LONGEST_INPUT)}…` : line;
}

/** What the agent is told, and where it is now. */
export const done = ({ tabId, url, title }: ChromeTab, words: string) => ({
  tabId,
  url,
  title,
  done: words,
});
