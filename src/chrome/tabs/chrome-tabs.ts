import type { AgentBrowserLog, SiteRuleStore } from '../../page-automation/index.ts';
import type { ChromeOperations } from '../session/operations.ts';
import { type ChromeAddressPolicy, createChromeAddressPolicy } from './address-policy.ts';
import type { ChromeTabHost } from './chrome-tab.ts';
import { createTabNavigation, type Navigate } from './navigation.ts';
import { releaseCancelledTabs } from './release-cancelled-tabs.ts';
import { createTabAccess, type TabAccess } from './tab-access.ts';
import { createTabGroups, type TabGroups } from './tab-groups.ts';
import { createChromeTabHost } from './tab-host.ts';

export interface ChromeTabsOptions {
  /** Returns the addresses of the app's own services, which no page may reach. */
  readonly protectedUrls: () => readonly string[];
  readonly siteRules: Pick<SiteRuleStore, 'decide'>;
  readonly operations: ChromeOperations;
  readonly log: AgentBrowserLog;
}

/** Components that control the agent's tabs in the user's Chrome. */
export interface ChromeTabs {
  readonly access: TabAccess;
  readonly addresses: ChromeAddressPolicy;
  readonly groups: TabGroups;
  readonly host: ChromeTabHost;
  readonly navigate: Navigate;
}

export function createChromeTabs(options: ChromeTabsOptions): ChromeTabs {
  const { operations, log } = options;
  const access = createTabAccess({ operations, log });
  const addresses = createChromeAddressPolicy(options);
  const groups = createTabGroups({ access, operations, log });
  const host = createChromeTabHost({ access, addresses, groups, log });
  const navigate = createTabNavigation({ host, addresses, log });
  releaseCancelledTabs({ access, groups, operations, log });
  // Chrome's debugging bar disappears. The tabs stay in their group, and the next call attaches
  // again.
  operations.onDone((sessionId) => groups.tabsOf(sessionId).forEach(access.detach));
  return { access, addresses, groups, host, navigate };
}
