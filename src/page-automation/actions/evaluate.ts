import { callOnWindow } from './elements.ts';
import type { ActionContext } from './page-host.ts';

/** Calls a function in the page. Returns undefined if it throws. */
export async function evaluate(
  context: ActionContext,
  pageFunction: string,
  values: readonly unknown[],
): Promise<unknown> {
  const response = await callOnWindow(context, pageFunction, values);
  return response.exceptionDetails ? undefined : response.result.value;
}
