import { setTimeout as sleep } from 'node:timers/promises';
import type { ProtocolSession } from './protocol.ts';

/** Timeout for a page that may only be busy. */
const RESPONSE_TIMEOUT_MS = 3000;

/**
 * Stops the page's script if the page does not respond, and resolves when the page can be left. A
 * script that never ends would block every navigation and every reload.
 */
export async function endEndlessScript(
  page: ProtocolSession,
  isLeft: () => boolean = () => false,
): Promise<void> {
  const response = page.send('Runtime.evaluate', { expression: '0' }).then(
    () => true,
    () => true,
  );
  const responds = await Promise.race([
    response,
    sleep(RESPONSE_TIMEOUT_MS, false, { ref: false }),
  ]);
  if (!responds && !isLeft()) page.tell('Runtime.terminateExecution');
}
