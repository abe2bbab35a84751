import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PagePush } from '../../common/page-channel.ts';
import type { AppServices } from '../app-services.ts';

/**
 * Brings the agent's page forward for a person who has clicked on a notification of this kind, and
 * tells it so. Before the agent is ready nothing happens; its page asks by itself once it is there.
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
