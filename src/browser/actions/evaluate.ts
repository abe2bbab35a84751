import { callOnWindow } from './elements.ts';
import type { PageHost, PageTab } from './page-host.ts';

/** What a page function answers that needs no element. Nothing when it throws. */
export async function evaluate(
  host: PageHost,
  tab: PageTab,
  pageFunction: string,
  values: readonly unknown[],
  signal: AbortSignal,
): Promise<unknown> {
  const answer = await callOnWindow(host, tab, pageFunction, values, signal);
  return answer.exceptionDetails ? undefined : Object(answer.result).value;
}
