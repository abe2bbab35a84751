import type { ProtocolSession } from './protocol.ts';

/**
 * Returns the value of an expression in a page, after waiting for a promise. The result is not
 * checked, so use a specific type only where the app's own script returns it.
 */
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
