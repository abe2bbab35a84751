import type { ProtocolSession } from './protocol.ts';

/** In a page that is ours alone: the type is that of our own script's answer. */
export async function evaluateInPage<Result>(
  page: ProtocolSession,
  expression: string,
): Promise<Result> {
  const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  if (!exceptionDetails) return result.value;
  throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
}
