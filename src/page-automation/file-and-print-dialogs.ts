import { evaluate } from './actions/evaluate.ts';
import type { ActionContext, CommandName, CommandParameters } from './actions/page-host.ts';
import type { CdpTransport } from './cdp-transport.ts';
import { WATCH_PASSWORDS } from './secrets/watch-passwords.ts';

/** A page of any browser that the agent controls. */
export interface AutomatedPage {
  readonly cdp: CdpTransport;
  /** ID of the page in the transport. */
  readonly target: string;
}

/** Name of a performance mark, which the page and the app's functions in it share. */
const PRINT_MARK = 'agent-print';

/** Disables `print()`. Keeps the original function for a page that the agent leaves to the user. */
const NO_PRINTING = {
  source: `print = Object.assign(
    () => void performance.mark('${PRINT_MARK}'),
    { own: print.own ?? print },
  )`,
  runImmediately: true,
};

/**
 * Attaches the debugger, disables printing, and remembers the passwords that the user types. Dialogs
 * for printing and files cover the whole window and take the keyboard focus: a user who types
 * elsewhere would answer them by accident, and the agent's clicks would not reach the page.
 */
export async function attachToPage(page: AutomatedPage, signal?: AbortSignal): Promise<void> {
  await page.cdp.attach(page.target, signal);
  send(page, 'Page.enable');
  send(page, 'Page.addScriptToEvaluateOnNewDocument', NO_PRINTING);
  send(page, 'Page.addScriptToEvaluateOnNewDocument', WATCH_PASSWORDS);
}

/** Returns true if the page has tried to print since the last call. */
export async function hasTriedToPrint(context: ActionContext): Promise<boolean> {
  const takeMark = `(name) => {
    const { length } = performance.getEntriesByName(name);
    performance.clearMarks(name);
    return length > 0;
  }`;
  return (await evaluate(context, takeMark, [PRINT_MARK])) === true;
}

/** Cancels the file dialogs of a page instead of showing them, until it is called with false. */
export function suppressFileDialogs(page: AutomatedPage, suppressed: boolean): void {
  send(page, 'Page.setInterceptFileChooserDialog', { enabled: suppressed, cancel: true });
}

/** A dialog for files that a page wanted to open. */
export interface FileDialog {
  /** Node ID of the file field. Undefined if a script asks for files without a field. */
  readonly field: number | undefined;
}

/**
 * Runs input that may open a file dialog. The dialog is not shown but returned. With `willAnswer`,
 * the page keeps waiting for files, and the caller must put them into the field.
 */
export async function interceptFileDialog(
  page: AutomatedPage,
  input: () => Promise<void>,
  { willAnswer = false } = {},
): Promise<FileDialog | undefined> {
  let dialog: FileDialog | undefined;
  const stop = page.cdp.subscribe((event) => {
    if (event.kind === 'detached' || event.targetId !== page.target) return;
    if (event.method !== 'Page.fileChooserOpened') return;
    dialog = { field: Object(event.params).backendNodeId };
  });
  send(page, 'Page.setInterceptFileChooserDialog', { enabled: true, cancel: !willAnswer });
  try {
    await input();
    return dialog;
  } finally {
    stop();
    suppressFileDialogs(page, false);
  }
}

/**
 * Sends a command without waiting. Later commands run after it. Fails only if the page has gone.
 */
function send<Name extends CommandName>(
  { cdp, target }: AutomatedPage,
  method: Name,
  ...[parameters]: CommandParameters<Name>
): void {
  cdp.send(target, method, parameters).catch(() => {});
}
