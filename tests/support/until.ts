import { setTimeout as sleep } from 'node:timers/promises';

const PATIENCE_MS = 120_000;

/** Waits until there is an answer, and gives it. `what` completes "waited for …". */
export async function until<Value>(
  what: string,
  ask: () => Value | undefined | false | Promise<Value | undefined | false>,
): Promise<Value> {
  const end = Date.now() + PATIENCE_MS;
  while (Date.now() < end) {
    const value = await ask();
    if (value !== undefined && value !== false) return value;
    await sleep(20);
  }
  throw new Error(`Waited ${PATIENCE_MS / 1000} s for ${what}.`);
}

/** Waits until it holds. What that is, the condition says itself. */
export async function eventually(holds: () => boolean | Promise<boolean>): Promise<void> {
  await until(String(holds), holds);
}
