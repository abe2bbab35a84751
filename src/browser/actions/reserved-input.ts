import { functionCall, nodeCommand, objectIdIn, type ResolvedElement } from './elements.ts';
import type { PageHost, PageTab } from './host.ts';
import { pageFunction } from './page-function.ts';
import { notInteractable } from './refusals.ts';

const RESERVE_INPUT = pageFunction(new URL('page/reserve-input.ts', import.meta.url));

/**
 * Has the page keep for one element what is sent to it meanwhile: a page can move the focus, and what is
 * under the mouse, whenever it likes, and input may wait while a person types elsewhere in the window.
 * The page function answers what it keeps, whose `end` tells whether the input has come; `send` gets that
 * by its id. False when the input has not come.
 */
export async function reserve(
  host: PageHost,
  tab: PageTab,
  { ref, objectId }: ResolvedElement,
  pageFunction: string,
  value: unknown,
  send: (reservation: string | undefined) => Promise<void>,
  signal: AbortSignal,
): Promise<boolean> {
  const method = 'Runtime.callFunctionOn';
  const begin = { objectId, functionDeclaration: pageFunction, arguments: [{ value }] };
  const { result } = await nodeCommand(host, tab, ref, method, begin, signal);
  const reservation = objectIdIn(result);
  const end = { objectId: reservation, ...functionCall('function () { return this.end(); }', []) };
  let answer: Readonly<Record<string, unknown>> | undefined;
  try {
    await send(reservation);
  } finally {
    // Without an answer the page is gone, as it may be after Enter.
    answer = await host
      .command(tab, method, end, new AbortController().signal)
      .catch(() => undefined);
  }
  return !answer || Object(answer.result).value === true;
}

/**
 * Sends the key, or a text when there is none, which this element may get and no other. Settles when the
 * input has been sent: a cancelled request cannot take it back.
 */
export async function sendTo(
  host: PageHost,
  tab: PageTab,
  element: ResolvedElement,
  key: string | undefined,
  send: () => Promise<void>,
  signal: AbortSignal,
): Promise<void> {
  if (await reserve(host, tab, element, RESERVE_INPUT, key, send, signal)) return;
  const lost = key === undefined ? 'the text was not typed' : 'the key was not pressed';
  throw notInteractable(
    `the page moved the focus away from element ${element.ref}, so ${lost}. Call browser_snapshot to see what the page shows now.`,
  );
}
