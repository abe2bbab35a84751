import type { PageChannel } from '../common/page-channel.ts';
import { isRecord } from '../common/records.ts';
import { type AutomationMigrationNotice, desktopRequests } from '../shell/page-api.ts';

/** Creates the member `automationMigration` of the page global `ravkDesktop`. */
export function createAutomationMigrationBridge(channel: PageChannel) {
  return Object.freeze({
    async notice(): Promise<AutomationMigrationNotice> {
      const result: unknown = await channel.request(desktopRequests.automationMigration);
      return { retryPending: isRecord(result) && result.retryPending === true };
    },
    showLog: () => channel.request(desktopRequests.showLog),
  });
}
