import { AgentBrowserError } from '../agent-browser-error.ts';
import { functionCall, nodeCommand, type ResolvedElement, staleRef } from './elements.ts';
import { pageFunction } from './page-function.ts';
import { type ActionContext, type CommandResult, sendCommand } from './page-host.ts';
import { notInteractable } from './refusals.ts';

const RESERVE_INPUT = pageFunction(
  new URL('page/reserve-input.ts', import.meta.url),
  new URL('page/dispatch-composition.ts', import.meta.url),
);

/**
 * Reserves input for one element while `send` runs. A page can move the focus and its elements at
 * any time, and input can be delayed while the user types elsewhere in the window. The page
 * function returns the reservation, whose ID is passed to `send`. Returns false if the input did
 * not reach the element.
 */
export async function withReservedInput(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  pageFunction: string,
  value: unknown,
  send: (reservation: string) => Promise<void>,
): Promise<boolean> {
  const startCall = { objectId, functionDeclaration: pageFunction, arguments: [{ value }] };
  const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', startCall);
  const reservation = result.objectId;
  if (reservation === undefined) throw staleRef(ref);
  // Sent even if the request was cancelled.
  const always = { ...context, signal: new AbortController().signal };
  const endCall = {
    objectId: reservation,
    ...functionCall('function () { return this.end(); }', []),
  };
  let response: CommandResult<'Runtime.callFunctionOn'> | undefined;
  try {
    await send(reservation);
  } catch (error) {
    throw error instanceof AgentBrowserError && error.code === 'timeout'
      ? unknownWhetherReceived()
      : error;
  } finally {
    // Without a response, the page has gone, for example because Enter submitted a form.
    response = await sendCommand(always, 'Runtime.callFunctionOn', endCall).catch(() => undefined);
  }
  return !response || response.result.value === true;
}

/**
 * A busy page may still handle the input later. If the agent tried again, it would happen twice.
 */
function unknownWhetherReceived(): AgentBrowserError {
  return new AgentBrowserError(
    'timeout',
    'the page did not respond in time, so it is unknown whether it received the input. Call browser_snapshot to check before you try again.',
  );
}

/**
 * Rejects if the element has lost the focus. Call immediately before the input: text that goes into
 * a frame of another site, or into the next page, would not be noticed.
 */
export type CheckFocus = () => Promise<void>;

/**
 * Sends a key, or a text if there is no key, to this element and no other. Resolves when the input
 * has been sent. It cannot be undone by cancelling the request.
 */
export async function sendInputTo(
  context: ActionContext,
  element: ResolvedElement,
  key: string | undefined,
  send: (lastCheck: CheckFocus) => Promise<void>,
): Promise<void> {
  const { ref } = element;
  const notDone = key === undefined ? 'the text was not typed' : 'the key was not pressed';
  const focusLostError = () =>
    notInteractable(
      `element ${ref} lost the focus, or the focus is in a frame from another site, so ${notDone}. Call browser_snapshot to see the page. If only the user can type there, call browser_request_handoff.`,
    );
  const sendHere = (reservation: string) =>
    send(async () => {
      const question = functionCall('function () { return this.hasFocus(); }', []);
      const call = { objectId: reservation, ...question };
      const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', call);
      if (result.value !== true) throw focusLostError();
    });
  if (!(await withReservedInput(context, element, RESERVE_INPUT, key, sendHere)))
    throw focusLostError();
}
