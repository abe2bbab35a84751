import type { PageHost, PageTab } from './host.ts';

/** What a page function answers that needs no element. Nothing when it throws. */
export async function evaluate(
  host: PageHost,
  tab: PageTab,
  pageFunction: string,
  values: readonly unknown[],
  signal: AbortSignal,
): Promise<unknown> {
  const expression = `(${pageFunction})(...${JSON.stringify(values)})`;
  const parameters = { expression, returnByValue: true };
  const { result, exceptionDetails } = await host.command(
    tab,
    'Runtime.evaluate',
    parameters,
    signal,
  );
  return exceptionDetails ? undefined : Object(result).value;
}
