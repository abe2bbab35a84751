import { isOneOf, isRecord, isText } from '../../common/records.ts';
import {
  type AgentBrowserLog,
  type CdpTransport,
  clip,
  describeBlockedAction,
} from '../../page-automation/index.ts';

/**
 * What the pages of one Chrome want beside being read. Until an `alert`, `confirm` or `prompt` is answered,
 * nothing moves there. The person answers what comes of their own doing. What comes of the agent's is
 * answered here: before the person, whatever they type elsewhere would be their answer.
 */
export interface PageDialogTracker {
  /** Whether the page shows a dialog. */
  hasOpenDialog(targetId: string): boolean;
  /** Lets a page go on that has asked while the agent was not at work there. */
  closeDialog(targetId: string): void;
  /** A page that answers shows no dialog: the person may have closed it while nobody was told. */
  forget(targetId: string): void;
  /** What came of the agent's doing and is not seen on the page: it would do it again. Each is told once. */
  takeNotes(targetId: string): readonly string[];
}

export interface PageDialogTrackerOptions {
  readonly cdp: CdpTransport;
  readonly isAgentAtWork: (tabId: number) => boolean;
  readonly bringForward: (tabId: number) => void;
  readonly log: AgentBrowserLog;
}

/** A page can want things without end. */
const MOST_NOTES = 5;
const IN_CHROME = /^(https?|about|blob|data|file|javascript):/i;

export function trackPageDialogs(options: PageDialogTrackerOptions): PageDialogTracker {
  const { cdp, isAgentAtWork, bringForward, log } = options;
  const dialogs = new Map<string, { readonly type: unknown; readonly text: string }>();
  const notes = new Map<string, readonly string[]>();

  function note(targetId: string, text: string): void {
    if (!isAgentAtWork(Number(targetId))) return;
    notes.set(targetId, [...(notes.get(targetId) ?? []), text].slice(0, MOST_NOTES));
  }

  function letGoOn(targetId: string): void {
    const { type, text = '' } = dialogs.get(targetId) ?? {};
    if (!isOneOf(['alert', 'confirm', 'prompt'], type)) return;
    if (!isAgentAtWork(Number(targetId))) return;
    dialogs.delete(targetId);
    log(`answered a dialog of the page; tab=${targetId} type=${type}`);
    note(targetId, describeBlockedAction({ type, text }));
    const accept = type === 'alert';
    cdp.send(targetId, 'Page.handleJavaScriptDialog', { accept }).catch(() => {});
  }

  function hear(targetId: string, method: string, params: Readonly<Record<string, unknown>>): void {
    const { type, message, url, suggestedFilename } = params;
    switch (method) {
      case 'Page.javascriptDialogOpening':
        dialogs.set(targetId, { type, text: isText(message) ? message : '' });
        letGoOn(targetId);
        // Chrome itself brings the tab of a page that is not to be left before the person.
        if (type === 'beforeunload') bringForward(Number(targetId));
        return;
      case 'Page.javascriptDialogClosed':
        dialogs.delete(targetId);
        return;
      case 'Page.downloadWillBegin': {
        const name = JSON.stringify(clip(String(suggestedFilename)));
        note(targetId, `Chrome downloads ${name} for the user.`);
        return;
      }
      case 'Page.frameRequestedNavigation':
        if (!isText(url) || IN_CHROME.test(url)) return;
        note(
          targetId,
          `The page wanted to open ${clip(url)} in another program, about which Chrome may ask the user. The page takes no clicks until they have answered: call request_handoff with reason "decision" then.`,
        );
    }
  }

  cdp.subscribe((event) => {
    if (event.kind === 'detached') dialogs.delete(event.targetId);
    else hear(event.targetId, event.method, isRecord(event.params) ? event.params : {});
  });

  return Object.freeze<PageDialogTracker>({
    hasOpenDialog: (targetId) => dialogs.has(targetId),
    closeDialog: letGoOn,
    forget: (targetId) => void dialogs.delete(targetId),
    takeNotes(targetId) {
      const told = notes.get(targetId) ?? [];
      notes.delete(targetId);
      return told;
    },
  });
}
