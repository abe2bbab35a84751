import { isOneOf, isRecord, isText } from '../../common/records.ts';
import {
  type AgentBrowserLog,
  type CdpTransport,
  clip,
  describeBlockedAction,
} from '../../page-automation/index.ts';

/**
 * Handles what pages want from the user: dialogs, downloads, other programs. An open `alert`,
 * `confirm` or `prompt` blocks its page. The user answers dialogs that they caused. Those that the
 * agent caused are answered here, because Chrome shows them in front of all windows, where the
 * user's next key would be the answer.
 */
export interface PageDialogTracker {
  /** Returns true if the page shows a dialog. */
  hasOpenDialog(targetId: string): boolean;
  /** Answers a dialog that was opened while the agent was not working in the page. */
  closeDialog(targetId: string): void;
  /** Call before the agent does something that may lead to another page, or close this one. */
  expectLeaving(targetId: string): void;
  /**
   * Call when the page has responded, so that it cannot show a dialog. The user may have closed it
   * while the debugger was detached.
   */
  forget(targetId: string): void;
  /**
   * Returns what the agent has caused without a visible change in the page, so that it does not try
   * again. Each note is returned once.
   */
  takeNotes(targetId: string): readonly string[];
}

export interface PageDialogTrackerOptions {
  readonly cdp: CdpTransport;
  readonly isAgentAtWork: (tabId: number) => boolean;
  readonly log: AgentBrowserLog;
}

/** Maximum number of notes per page, because a page can cause any number of them. */
const MAX_NOTES = 5;
/**
 * Time after an action of the agent in which a question whether to leave the page is caused by the
 * agent. Later, it was the user who wanted to leave.
 */
const LEAVING_MS = 3000;
const IN_CHROME = /^(https?|about|blob|chrome-extension|data|file|javascript):/i;

const UNSAVED =
  'The page has unsaved changes and asked whether to leave it. "Cancel" was chosen, so the tab still shows this page. To open another page, call tabs_create. If this page must be left, call request_handoff with reason "decision" and ask the user to do it.';

export function trackPageDialogs(options: PageDialogTrackerOptions): PageDialogTracker {
  const { cdp, isAgentAtWork, log } = options;
  const dialogs = new Map<string, { readonly type: unknown; readonly text: string }>();
  const notes = new Map<string, readonly string[]>();
  /** Times when the agent last did something that may lead away from the page. */
  const leftAt = new Map<string, number>();

  function note(targetId: string, text: string): void {
    notes.set(targetId, [...(notes.get(targetId) ?? []), text].slice(0, MAX_NOTES));
  }

  /**
   * Cancels the question whether to leave the page if the agent has caused it, so that nothing that
   * was entered there is lost. Chrome shows the question in front of all other windows, where the
   * next key of the user would answer it.
   */
  function stayOnPage(targetId: string): void {
    const isAgentLeaving = performance.now() - (leftAt.get(targetId) ?? -Infinity) < LEAVING_MS;
    if (!isAgentLeaving) return;
    dialogs.delete(targetId);
    log(`stayed on a page with unsaved changes; tab=${targetId}`);
    note(targetId, UNSAVED);
    cdp.send(targetId, 'Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  }

  function answerDialog(targetId: string): void {
    const { type, text = '' } = dialogs.get(targetId) ?? {};
    if (!isOneOf(['alert', 'confirm', 'prompt'], type)) return;
    if (!isAgentAtWork(Number(targetId))) return;
    dialogs.delete(targetId);
    log(`answered a dialog of the page; tab=${targetId} type=${type}`);
    note(targetId, describeBlockedAction({ type, text }));
    const accept = type === 'alert';
    cdp.send(targetId, 'Page.handleJavaScriptDialog', { accept }).catch(() => {});
  }

  function handleEvent(
    targetId: string,
    method: string,
    params: Readonly<Record<string, unknown>>,
  ): void {
    const { type, message, url, suggestedFilename } = params;
    switch (method) {
      case 'Page.javascriptDialogOpening':
        dialogs.set(targetId, { type, text: isText(message) ? message : '' });
        if (type === 'beforeunload') stayOnPage(targetId);
        else answerDialog(targetId);
        return;
      case 'Page.javascriptDialogClosed':
        dialogs.delete(targetId);
        return;
      case 'Page.downloadWillBegin': {
        if (!isAgentAtWork(Number(targetId))) return;
        const name = JSON.stringify(clip(String(suggestedFilename)));
        note(
          targetId,
          `Chrome is downloading ${name} for the user. Do not start the download again.`,
        );
        return;
      }
      case 'Page.frameRequestedNavigation':
        if (!isText(url) || IN_CHROME.test(url) || !isAgentAtWork(Number(targetId))) return;
        note(
          targetId,
          `The page tried to open ${clip(url)} in another app. Chrome may be asking the user to allow it, and the page ignores clicks until they answer. If the page does not react, call request_handoff with reason "decision" and ask the user to answer.`,
        );
    }
  }

  cdp.subscribe((event) => {
    if (event.kind === 'detached') {
      dialogs.delete(event.targetId);
      leftAt.delete(event.targetId);
    } else handleEvent(event.targetId, event.method, isRecord(event.params) ? event.params : {});
  });

  return Object.freeze<PageDialogTracker>({
    hasOpenDialog: (targetId) => dialogs.has(targetId),
    closeDialog: answerDialog,
    expectLeaving: (targetId) => void leftAt.set(targetId, performance.now()),
    forget: (targetId) => void dialogs.delete(targetId),
    takeNotes(targetId) {
      const told = notes.get(targetId) ?? [];
      notes.delete(targetId);
      return told;
    },
  });
}
