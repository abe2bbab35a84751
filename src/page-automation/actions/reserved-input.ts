import { AgentBrowserError } from '../agent-browser-error.ts';
import { functionCall, nodeCommand, objectIdIn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { notInteractable } from './refusals.ts';

const RESERVE_INPUT = pageFunction(new URL('page/reserve-input.ts', import.meta.url));

/**
 * Has the page keep for one element what is sent to it meanwhile: a page can move the focus, and what is
 * under the mouse, whenever it likes, and input may wait while a person types elsewhere in the window.
 * The page function answers what it keeps, whose `end` tells whether the input has come; `send` gets that
 * by its id. False when the input has not come.
 */
export async function withReservedInput(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  pageFunction: string,
  value: unknown,
  send: (reservation: string | undefined) => Promise<void>,
): Promise<boolean> {
  const { host, tab } = context;
  const method = 'Runtime.callFunctionOn';
  const begin = { objectId, functionDeclaration: pageFunction, arguments: [{ value }] };
  const { result } = await nodeCommand(context, ref, method, begin);
  const reservation = objectIdIn(result);
  const end = { objectId: reservation, ...functionCall('function () { return this.end(); }', []) };
  let answer: Readonly<Record<string, unknown>> | undefined;
  try {
    await send(reservation);
  } catch (error) {
    throw error instanceof AgentBrowserError && error.code === 'timeout' ? unsure() : error;
  } finally {
    // Without an answer the page is gone, as it may be after Enter.
    answer = await host
      .command(tab, method, end, new AbortController().signal)
      .catch(() => undefined);
  }
  return !answer || Object(answer.result).value === true;
}

/** A page that is busy for long may do by then what it was asked for, and do it twice for whoever tries again. */
function unsure(): AgentBrowserError {
  return new AgentBrowserError(
    'timeout',
    'the page did not respond in time, and may have taken the input all the same. Call browser_snapshot to see what it shows before you try again.',
  );
}

/**
 * Rejects when the element would not get the input any more. To be called right before that goes, since
 * nobody hears of what is typed into another site's frame, or on the next page.
 */
export type CheckFocus = () => Promise<void>;

/**
 * Sends the key, or a text when there is none, which this element may get and no other. Settles when the
 * input has been sent: a cancelled request cannot take it back.
 */
export async function sendInputTo(
  context: ActionContext,
  element: ResolvedElement,
  key: string | undefined,
  send: (lastLook: CheckFocus) => Promise<void>,
): Promise<void> {
  const { ref } = element;
  const lost = key === undefined ? 'the text was not typed' : 'the key was not pressed';
  const moved = () =>
    notInteractable(
      `the focus is no longer on element ${ref}, or in a frame of another site, so ${lost}. Call browser_snapshot to see what the page shows now, or browser_request_handoff where only the user can type.`,
    );
  const sendHere = (reservation: string | undefined) =>
    send(async () => {
      const ask = functionCall('function () { return this.hasFocus(); }', []);
      const call = { objectId: reservation, ...ask };
      const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', call);
      if (Object(result).value !== true) throw moved();
    });
  if (!(await withReservedInput(context, element, RESERVE_INPUT, key, sendHere))) throw moved();
}
