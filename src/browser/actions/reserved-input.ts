import { nodeCommand, objectIdIn } from './elements.ts';
import type { PageHost, PageTab } from './host.ts';
import { pageFunction } from './page-function.ts';
import { notInteractable } from './refusals.ts';
import type { ResolvedElement } from './write-target.ts';

const RESERVE_INPUT = pageFunction(new URL('page/reserve-input.ts', import.meta.url));
const END_RESERVATION = 'function () { return this.end(); }';

/**
 * Sends the key, or a text when there is none, which this element may get and no other. A page can move
 * the focus whenever it likes, and input may wait while a person types elsewhere in the window. Settles
 * when the input has been sent: a cancelled request cannot take it back.
 */
export async function sendTo(
  host: PageHost,
  tab: PageTab,
  { ref, objectId }: ResolvedElement,
  key: string | undefined,
  send: () => Promise<void>,
  signal: AbortSignal,
): Promise<void> {
  const method = 'Runtime.callFunctionOn';
  const values = [{ value: key ?? null }];
  const reserve = { objectId, functionDeclaration: RESERVE_INPUT, arguments: values };
  const { result } = await nodeCommand(host, tab, ref, method, reserve, signal);
  const end = {
    objectId: objectIdIn(result),
    functionDeclaration: END_RESERVATION,
    returnByValue: true,
  };
  let answer: Readonly<Record<string, unknown>> | undefined;
  try {
    await send();
  } finally {
    // Without an answer the page is gone, as it may be after Enter.
    answer = await host
      .command(tab, method, end, new AbortController().signal)
      .catch(() => undefined);
  }
  if (!answer || Object(answer.result).value === true) return;
  const lost = key === undefined ? 'the text was not typed' : 'the key was not pressed';
  throw notInteractable(
    `the page moved the focus away from element ${ref}, so ${lost}. Call browser_snapshot to see what the page shows now.`,
  );
}
