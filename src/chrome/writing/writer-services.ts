import {
  type ActionArguments,
  type ActionContext,
  type AgentClipboards,
  type FileDialog,
  interceptFileDialog,
  position,
} from '../../page-automation/index.ts';
import type { ChromeOperations } from '../session/operations.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import type { AuthorizeWrite, ChromeWriteContext } from './write-gate.ts';

/** The services that all tools need that change a page. */
export interface ChromeWriterServices {
  readonly host: ChromeTabHost;
  readonly authorize: AuthorizeWrite;
  readonly clipboards: Pick<AgentClipboards, 'of'>;
  readonly operations: Pick<ChromeOperations, 'aim'>;
}

/** One action of the `computer` tool. */
export type ComputerWrite = (write: ChromeWriteContext, values: ActionArguments) => Promise<object>;

const MAX_INPUT_LENGTH = 200;

/** Returns the text in one line, shortened for the user. */
export function toDisplayInput(text: string): string {
  const line = text.replace(/\s+/g, ' ');
  return line.length > MAX_INPUT_LENGTH ? `${line.slice(0, MAX_INPUT_LENGTH)}…` : line;
}

/** Creates the result of a write: what was done, and the tab's page. */
export const toWriteResult = ({ tabId, url, title }: ChromeTab, words: string) => ({
  tabId,
  url,
  title,
  done: words,
});

/**
 * Sends input that may make the page do something, and waits for a load that it starts. Returns the
 * file dialog that the page wanted to open. The dialog is not shown, because it would cover the
 * window in which the user works.
 */
export async function runPageInput(
  context: ActionContext<ChromeTabHost, ChromeTab>,
  input: () => Promise<void>,
  options?: { readonly willAnswer: boolean },
): Promise<FileDialog | undefined> {
  const { host, tab, signal } = context;
  const run = async () => {
    await host.withoutOverlay(tab, signal, input);
    await host.settle(tab, signal);
  };
  return interceptFileDialog(tab, run, options);
}

/** Returns the note for the agent that ends the result if the page asked for a file. */
export const afterFileDialog = (dialog: FileDialog | undefined) =>
  dialog ? '. The page asked for a file: use file_upload' : '';

/** Returns the size of the visible page without its scroll bars, as in a screenshot. */
export async function viewportSize(context: ActionContext<ChromeTabHost, ChromeTab>) {
  const { viewportWidth: width, viewportHeight: height } = await position(context);
  return { width, height };
}
