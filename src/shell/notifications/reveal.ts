import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PagePush } from '../../common/page-channel.ts';
import type { AppServices } from '../app-services.ts';

/**
 * Shows the agent's page after a click on a notification, and sends it the push. Does nothing
 * before the agent is ready, because its page then asks by itself.
 */
export async function revealAgentPage(
  { harness, window }: Pick<AppServices, 'harness' | 'window'>,
  notice: PagePush<[]>,
  kind: string,
  log: Log,
): Promise<void> {
  if (!harness.url) return;
  try {
    await window.openHarness();
    window.push(notice);
  } catch (error) {
    log(`could not open the window for ${kind} notification: ${describeError(error)}`);
  }
}
