import { setTimeout as sleep } from 'node:timers/promises';

const TIMEOUT_MS = 120_000;

/**
 * Repeats the check until it returns a value other than `undefined` and `false`, and returns that
 * value. `what` completes the error message "Waited for …".
 */
export async function until<Value>(
  what: string,
  check: () => Value | undefined | false | Promise<Value | undefined | false>,
): Promise<Value> {
  const end = Date.now() + TIMEOUT_MS;
  while (Date.now() < end) {
    const value = await check();
    if (value !== undefined && value !== false) return value;
    await sleep(20);
  }
  throw new Error(`Waited ${TIMEOUT_MS / 1000} s for ${what}.`);
}

/** Waits until the condition returns true. The error message shows its source text. */
export async function eventually(condition: () => boolean | Promise<boolean>): Promise<void> {
  await until(String(condition), condition);
}
