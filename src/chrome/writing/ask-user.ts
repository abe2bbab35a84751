import {
  AgentBrowserError,
  type CdpEvent,
  callOn,
  elementBox,
  type ResolvedElement,
} from '../../page-automation/index.ts';
import type {
  ChromeConfirmAnswer,
  ChromeConfirmQuestion,
  ChromeConfirmRequest,
} from '../confirmation.ts';
import type { ChromeRect } from '../display.ts';
import { type ChromeConfirmBroker, ChromeConfirmWithdrawn } from '../session/confirm-broker.ts';
import type { ChromeOperations } from '../session/operations.ts';
import { ChromeWaitCancelled } from '../session/stop-errors.ts';
import type { ChromeTabHost } from '../tabs/chrome-tab.ts';
import { chromeUnavailable, notInGroupError } from '../tabs/tab-errors.ts';
import { ChromeToolError } from '../tool-error.ts';
import type { ChromeWriteContext } from './write-gate.ts';

/**
 * Returns true if the element is the whole page, which gets the keys while nothing else has the
 * focus. Returns false if the page itself is a text field, as in many mail editors.
 */
const IS_WHOLE_PAGE =
  "function () { return this.matches('html, body') && !this.isContentEditable; }";

export interface ChromeWriteQuestion extends Omit<ChromeConfirmQuestion, 'tabId'> {
  /** The element that the question is about. */
  readonly element: ResolvedElement | undefined;
}

/** Resolves when the user has agreed. Rejects if they refuse, or do not answer in time. */
export type AskUser = (
  write: ChromeWriteContext,
  question: ChromeWriteQuestion,
) => Promise<ChromeConfirmAnswer>;

/** Asks the user in Chrome, next to the element, and in the app. */
export function createAskUser(options: {
  readonly host: ChromeTabHost;
  readonly broker: ChromeConfirmBroker;
  readonly operations: Pick<ChromeOperations, 'setConfirm' | 'snapshot' | 'onChange'>;
}): AskUser {
  const { host, broker, operations } = options;
  /** Writes that wait for the user's answer. The tab of the first one was brought to the front. */
  const waitingWrites: ChromeWriteContext[] = [];

  return async function ask(write, question) {
    waitingWrites.push(write);
    try {
      // Don't bring a second question to the front: a user who is about to answer the first one
      // might answer the second one by mistake.
      if (waitingWrites[0] === write) await host.focusTab(write.tab, write.signal);
      return await askAt(write, question);
    } finally {
      const wasInFront = waitingWrites[0] === write;
      waitingWrites.splice(waitingWrites.indexOf(write), 1);
      const [next] = waitingWrites;
      if (wasInFront && next) host.focusTab(next.tab, next.signal).catch(() => {});
    }
  };

  async function askAt(write: ChromeWriteContext, { element, ...question }: ChromeWriteQuestion) {
    const { tab, signal } = write;
    const { sessionId } = question;
    const rect = await rectFor(write, element);
    const asked = { ...question, tabId: tab.tabId };
    const show = ({ sessionId: _, tabId: __, ...shown }: ChromeConfirmRequest) =>
      operations.setConfirm(sessionId, { ...shown, ...(rect && { rect }) });
    // Instead of answering, the user may close the tab, move it out of the group, or quit Chrome.
    const gone = new AbortController();
    const stopWatching = operations.onChange(() => {
      const { sessions } = operations.snapshot();
      if (sessions.some((each) => each.sessionId === sessionId && each.tabId === tab.tabId)) return;
      const isOff = tab.link.closed;
      gone.abort(isOff ? chromeUnavailable('extension-not-connected') : notInGroupError(tab.tabId));
    });
    const stopListening = tab.cdp.subscribe((event) => {
      if (event.targetId === tab.target && endsPage(event)) gone.abort(pageGone());
    });
    const pendingAnswer = broker
      .ask(asked, AbortSignal.any([signal, gone.signal]), show)
      .finally(() => {
        stopWatching();
        stopListening();
      });
    const outcome = await pendingAnswer.catch((error: unknown) => {
      operations.setConfirm(sessionId, undefined);
      throw error instanceof ChromeConfirmWithdrawn ? withdrawn(error) : error;
    });
    const { answer, via, request } = outcome;
    operations.setConfirm(sessionId, undefined, { id: request.id, answer, ...(via && { via }) });
    if (answer === 'deny') throw denied(via);
    if (answer === 'expired') throw notConfirmed();
    return answer;
  }

  /** Returns the element's position, or undefined. The question is then shown above the bar. */
  async function rectFor(
    write: ChromeWriteContext,
    element: ResolvedElement | undefined,
  ): Promise<ChromeRect | undefined> {
    if (!element) return undefined;
    try {
      const isPage = await callOn(write, element.ref, element.objectId, IS_WHOLE_PAGE, []);
      return isPage ? undefined : await elementBox(write, element);
    } catch (error) {
      if (write.signal.aborted || error instanceof ChromeToolError) throw error;
      return undefined;
    }
  }
}

/** Returns true if the tab shows another page now, or the page has crashed. */
function endsPage(event: CdpEvent): boolean {
  if (event.kind === 'detached') return false;
  if (event.method === 'Inspector.targetCrashed') return true;
  return event.method === 'Page.frameNavigated' && !Object(event.params).frame?.parentId;
}

function pageGone(): AgentBrowserError {
  return new AgentBrowserError(
    'stale-ref',
    'the page changed or crashed before the user answered, so nothing was done. Call read_page, then decide again.',
  );
}

const withdrawn = ({ reason }: ChromeConfirmWithdrawn) =>
  reason instanceof Error ? reason : new ChromeWaitCancelled();

function denied(via: 'chrome' | 'desk' | undefined): ChromeToolError {
  const where = via === 'chrome' ? 'in Chrome' : 'in Orvane AI';
  return new ChromeToolError(
    'user-denied',
    `the user refused this action ${where}, so nothing was done. Do not try it again another way; ask the user in the chat what to do instead.`,
  );
}

function notConfirmed(): ChromeToolError {
  return new ChromeToolError(
    'not-confirmed',
    'nobody confirmed this action in time, so nothing was done. Ask the user in the chat whether to do it, then try again.',
  );
}
