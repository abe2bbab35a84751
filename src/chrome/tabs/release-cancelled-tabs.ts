import { errorClassOf } from '../../common/errors.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import type { ChromeOperations } from '../session/operations.ts';
import type { TabAccess } from './tab-access.ts';
import type { TabGroups } from './tab-groups.ts';

export interface ReleaseOptions {
  readonly access: TabAccess;
  readonly groups: TabGroups;
  readonly operations: ChromeOperations;
  readonly log: AgentBrowserLog;
}

/** Hands a session's tabs back to the user when they cancel Chrome's debugging bar. */
export function releaseCancelledTabs({ access, groups, operations, log }: ReleaseOptions): void {
  access.onCancelled((link, cancelledTab) => {
    const sessionId = groups.ownerOf(link, cancelledTab);
    if (sessionId === undefined) return;
    log(`the user cancelled the debugging bar; session=${sessionId} tab=${cancelledTab}`);
    operations.reclaim(sessionId);
    // Must happen at once, because Chrome reports the cancellation for each tab of the session.
    for (const tab of groups.forget(sessionId)) {
      operations.tabLeft(tab.tabId);
      access.detach(tab);
    }
    access
      .request(link, 'session.release', { sessionId })
      .then(() => log(`pages handed back; session=${sessionId} reason=user-canceled`))
      .catch((error) =>
        log(`the tab group was not handed back; session=${sessionId}`, errorClassOf(error)),
      );
  });
}
