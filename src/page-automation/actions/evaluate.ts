import { callOnWindow } from './elements.ts';
import type { ActionContext } from './page-host.ts';

/** What a page function answers that needs no element. Nothing when it throws. */
export async function evaluate(
  context: ActionContext,
  pageFunction: string,
  values: readonly unknown[],
): Promise<unknown> {
  const answer = await callOnWindow(context, pageFunction, values);
  return answer.exceptionDetails ? undefined : Object(answer.result).value;
}
