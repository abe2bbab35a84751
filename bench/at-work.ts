import { startWork, type Work } from '../tests/support/work.ts';

/** Measures in an app with somebody at work in it, which ends when that is done. */
export async function atWork(
  measure: (app: Work) => Promise<void>,
  environment: Readonly<Record<string, string>> = {},
): Promise<void> {
  const endings: (() => unknown)[] = [];
  const owner = {
    after: (end: () => unknown) => void endings.push(end),
    diagnostic: console.error,
  };
  try {
    await measure(await startWork(owner, environment));
  } finally {
    for (const end of endings) await end();
  }
}
