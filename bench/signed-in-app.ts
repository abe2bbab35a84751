import { type SignedInApp, startSignedInApp } from '../tests/support/signed-in-app.ts';

/** Starts an app with a signed-in user for the measurement, and then quits it. */
export async function withSignedInApp(
  measure: (app: SignedInApp) => Promise<void>,
  environment: Readonly<Record<string, string>> = {},
): Promise<void> {
  const endings: (() => unknown)[] = [];
  const owner = {
    after: (end: () => unknown) => void endings.push(end),
    diagnostic: console.error,
  };
  try {
    await measure(await startSignedInApp(owner, environment));
  } finally {
    for (const end of endings) await end();
  }
}
