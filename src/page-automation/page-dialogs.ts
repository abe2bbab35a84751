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

/** Holds for all that is sent later. It fails only for a page that is gone. */
function tell({ cdp, target }: AutomatedPage, method: string, parameters: object): void {
  cdp.send(target, method, parameters).catch(() => {});
}
