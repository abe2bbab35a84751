import { type AgentBrowserLog, type CdpTransport, describeUnmetWish } from '../../browser/index.ts';
import { isOneOf, isRecord, isText } from '../../common/records.ts';

/**
 * What the pages of one Chrome tell and ask by `alert`, `confirm` and `prompt`: until that is answered,
 * nothing moves there. The person answers what comes of their own doing. What comes of the agent's is
 * answered here: before the person, whatever they type elsewhere would be their answer.
 */
export interface PageDialogs {
  isOpen(targetId: string): boolean;
  /** Lets a page go on that has asked while the agent was not at work there. */
  letGoOn(targetId: string): void;
  /** A page that answers shows none: the person may have closed it while nobody was told. */
  forget(targetId: string): void;
  /** What the agent has to know of those that it did not see. Each is told once. */
  takeNotes(targetId: string): readonly string[];
}

export interface PageDialogsOptions {
  readonly cdp: CdpTransport;
  readonly isAgentAtWork: (tabId: number) => boolean;
  readonly bringForward: (tabId: number) => void;
  readonly log: AgentBrowserLog;
}

/** A page can open them without end. */
const MOST_NOTES = 5;

export function followPageDialogs(options: PageDialogsOptions): PageDialogs {
  const { cdp, isAgentAtWork, bringForward, log } = options;
  const open = new Map<string, { readonly type: unknown; readonly text: string }>();
  const notes = new Map<string, string[]>();

  function letGoOn(targetId: string): void {
    const dialog = open.get(targetId);
    if (!dialog || !isAgentAtWork(Number(targetId))) return;
    const { type, text } = dialog;
    if (!isOneOf(['alert', 'confirm', 'prompt'], type)) return;
    open.delete(targetId);
    log(`answered a dialog of the page; tab=${targetId} type=${type}`);
    const told = notes.get(targetId) ?? [];
    notes.set(targetId, [...told, describeUnmetWish({ type, text })].slice(0, MOST_NOTES));
    const accept = type === 'alert';
    cdp.send(targetId, 'Page.handleJavaScriptDialog', { accept }).catch(() => {});
  }

  cdp.subscribe((event) => {
    const { kind, targetId } = event;
    if (kind === 'detached') notes.delete(targetId);
    if (kind === 'detached' || event.method === 'Page.javascriptDialogClosed') {
      open.delete(targetId);
    } else if (event.method === 'Page.javascriptDialogOpening') {
      const { type, message } = isRecord(event.params) ? event.params : {};
      open.set(targetId, { type, text: isText(message) ? message : '' });
      letGoOn(targetId);
      // Chrome itself brings the tab of a page that is not to be left before the person.
      if (type !== 'beforeunload') return;
      log(`a page asks the user whether to leave it; tab=${targetId}`);
      bringForward(Number(targetId));
    }
  });

  return Object.freeze<PageDialogs>({
    isOpen: (targetId) => open.has(targetId),
    letGoOn,
    forget: (targetId) => void open.delete(targetId),
    takeNotes(targetId) {
      const told = notes.get(targetId) ?? [];
      notes.delete(targetId);
      return told;
    },
  });
}
