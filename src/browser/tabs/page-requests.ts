import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { AgentTabService } from './agent-tab-service.ts';
import { AGENT_BROWSER_IPC, parseAgentTabClose } from './page-api.ts';

/**
 * Handles the requests of the page that shows the agent's tabs and lets the user take them over.
 */
export function registerAgentBrowserIpcHandlers({
  requests,
  agentTabs,
}: {
  readonly requests: PageRequestRegistry;
  readonly agentTabs: Pick<AgentTabService, 'attachHost' | 'takeOver' | 'giveBack'>;
}): void {
  requests.handle(AGENT_BROWSER_IPC.host, (_values, sender) => agentTabs.attachHost(sender));
  for (const name of ['takeOver', 'giveBack'] as const) {
    requests.handle(AGENT_BROWSER_IPC[name], ([value], sender) => {
      const tab = parseAgentTabClose(value);
      return tab !== undefined && agentTabs[name](sender, tab.lease);
    });
  }
}
