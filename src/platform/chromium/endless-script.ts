import { setTimeout as sleep } from 'node:timers/promises';
import type { ProtocolSession } from './protocol.ts';

/** More than a page needs that is only busy, and is about to be left anyway. */
const ANSWER_LIMIT = 3000;

/**
 * Settles when the page can be left. A script of its own that never ends would keep it there, and with
 * it the person who wants another page, or the same one anew.
 */
export async function endEndlessScript(
  page: ProtocolSession,
  isLeft: () => boolean = () => false,
): Promise<void> {
  const answer = page.send('Runtime.evaluate', { expression: '0' }).then(
    () => true,
    () => true,
  );
  const answers = await Promise.race([answer, sleep(ANSWER_LIMIT, false, { ref: false })]);
  if (!answers && !isLeft()) page.tell('Runtime.terminateExecution');
}
