import { type ActionArguments, holdFileDialogs, position } from '../../browser/index.ts';
import type { ChromeOperations } from '../session/operations.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import type { AuthorizeWrite, WriteInChrome } from './write-gate.ts';

/** What every way to write on a page stands on. */
export interface ChromeWriterParts {
  readonly host: ChromeTabHost;
  readonly authorize: AuthorizeWrite;
  readonly operations: Pick<ChromeOperations, 'aim'>;
}

/** One of the things that the agent does with its mouse, its keyboard and its eyes. */
export type ComputerWrite = (write: WriteInChrome, values: ActionArguments) => Promise<object>;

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

/**
 * Input that may set something off, up to what comes of it. When a page asks for files then, nobody
 * chooses any: the dialog would lie over whatever the person does. They may have it at all other times.
 */
export async function act(
  host: ChromeTabHost,
  tab: ChromeTab,
  signal: AbortSignal,
  input: () => Promise<void>,
): Promise<void> {
  holdFileDialogs(tab, true);
  try {
    await host.withoutOverlay(tab, signal, input);
    await host.settle(tab, signal);
  } finally {
    holdFileDialogs(tab, false);
  }
}

/** What is seen of the page, without its scroll bars: as in a picture of it. */
export async function viewportOf(host: ChromeTabHost, tab: ChromeTab, signal: AbortSignal) {
  const { viewportWidth: width, viewportHeight: height } = await position(host, tab, signal);
  return { width, height };
}
