import { elementBox, evaluate } from '../../browser/index.ts';
import { isFiniteNumber, isRecord } from '../../common/records.ts';
import type { ChromeConfirmAnswer, ChromeConfirmQuestion } from '../confirmation.ts';
import type { ChromeRect } from '../display.ts';
import { type ChromeConfirmBroker, ChromeConfirmWithdrawn } from '../session/confirm-broker.ts';
import type { ChromeOperations } from '../session/operations.ts';
import { ChromeWaitCancelled } from '../session/stop-errors.ts';
import type { ChromeTabHost } from '../tabs/chrome-tab.ts';
import { ChromeToolError } from '../tool-error.ts';
import type { ChromeWriteStep, WriteInChrome } from './write-gate.ts';

type Question = Pick<
  ChromeConfirmQuestion,
  'kind' | 'id' | 'host' | 'target' | 'reasons' | 'impact'
>;

/** Settles with the person's yes. Rejects with a no, and when none came. */
export type AskPerson = (
  write: WriteInChrome,
  step: ChromeWriteStep,
  question: Question,
  answers: readonly ChromeConfirmAnswer[],
) => Promise<ChromeConfirmAnswer>;

const FOCUSED_RECT = `() => {
  const element = document.activeElement;
  if (!element || element === document.body || element === document.documentElement) return undefined;
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left, y: top, width, height };
}`;

/** Asks in Chrome, beside the element, and in the app. */
export function createAskPerson(options: {
  readonly host: ChromeTabHost;
  readonly broker: ChromeConfirmBroker;
  readonly operations: Pick<ChromeOperations, 'setConfirm'>;
}): AskPerson {
  const { host, broker, operations } = options;

  return async function ask(write, step, question, answers) {
    const { tab, caller, signal } = write;
    const { sessionId } = caller;
    await host.focusTab(tab, signal);
    const rect = await rectFor(write, step);
    const { action, input } = step;
    const asked = {
      ...question,
      sessionId,
      tabId: tab.tabId,
      action,
      ...(input !== undefined && { input }),
      answers,
    };
    try {
      const { answer, via, request } = await broker.ask(asked, signal, (opened) => {
        const { sessionId: _, tabId: __, ...shown } = opened;
        operations.setConfirm(sessionId, { ...shown, ...(rect && { rect }) });
      });
      operations.setConfirm(sessionId, undefined, { id: request.id, answer, ...(via && { via }) });
      if (answer === 'deny') throw denied(via);
      if (answer === 'expired') throw notConfirmed();
      return answer;
    } catch (error) {
      if (!(error instanceof ChromeConfirmWithdrawn)) throw error;
      operations.setConfirm(sessionId, undefined);
      throw error.reason instanceof Error ? error.reason : new ChromeWaitCancelled();
    }
  };

  /** Without one, the question stands beside the bar. */
  async function rectFor(
    { tab, signal }: WriteInChrome,
    { element }: ChromeWriteStep,
  ): Promise<ChromeRect | undefined> {
    try {
      const found = element
        ? await elementBox(host, tab, element, signal)
        : await evaluate(host, tab, FOCUSED_RECT, [], signal);
      return rectOf(found);
    } catch (error) {
      if (signal.aborted || error instanceof ChromeToolError) throw error;
      return undefined;
    }
  }
}

function rectOf(value: unknown): ChromeRect | undefined {
  const { x, y, width, height } = isRecord(value) ? value : {};
  if (![x, y, width, height].every(isFiniteNumber)) return undefined;
  const [left = 0, top = 0, wide = 0, high = 0] = [x, y, width, height].map((each) =>
    Math.round(Number(each)),
  );
  return { x: left, y: top, width: wide, height: high };
}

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
