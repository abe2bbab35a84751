import type { CdpTransport } from './cdp-transport.ts';

/** A page that the agent works in, in whichever browser. */
export interface AutomatedPage {
  readonly cdp: CdpTransport;
  /** The transport's name for the page. */
  readonly target: string;
}

/** What was there before is kept, for a page that outlasts the agent. */
const NO_PRINTING = {
  source: 'print = Object.assign(() => {}, { own: print.own ?? print })',
  runImmediately: true,
};

/**
 * A page can ask to be printed, or for a file, in a dialog that lies over the whole window and takes the
 * keyboard. Nobody expects one from a page that the agent works in: a person who types elsewhere would
 * answer it, and the agent's clicks would be lost behind it.
 */
export async function attachWithoutDialogs(
  page: AutomatedPage,
  signal?: AbortSignal,
): Promise<void> {
  await page.cdp.attach(page.target, signal);
  tell(page, 'Page.enable', {});
  tell(page, 'Page.addScriptToEvaluateOnNewDocument', NO_PRINTING);
}

/** Files that the page asks for meanwhile are chosen by nobody. An attached page begins without that. */
export function suppressFileDialogs(page: AutomatedPage, held: boolean): void {
  tell(page, 'Page.setInterceptFileChooserDialog', { enabled: held, cancel: true });
}

/** A dialog for files that a page wanted to open. */
export interface FileDialog {
  /** The browser's id of the file field. Undefined if a script asks for files without a field. */
  readonly field: number | undefined;
}

/**
 * Runs input that may make the page ask for files. No dialog is shown. Returns the one that the page wanted to
 * open, if any. With `willAnswer`, the page goes on waiting for files, which the caller then gives to the field.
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
  tell(page, 'Page.setInterceptFileChooserDialog', { enabled: true, cancel: !willAnswer });
  try {
    await input();
    return dialog;
  } finally {
    stop();
    suppressFileDialogs(page, false);
  }
}

/** Holds for all that is sent later. It fails only for a page that is gone. */
function tell({ cdp, target }: AutomatedPage, method: string, parameters: object): void {
  cdp.send(target, method, parameters).catch(() => {});
}
