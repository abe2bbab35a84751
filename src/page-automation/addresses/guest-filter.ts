// Runs beside the browser, where each request of a guest is decided at once: `RequestFilter.script`.
import type { GuestRequest, RequestRule } from '../../platform/index.ts';
import {
  agentFrameNavigationBlock,
  isAllowedGuestNavigation,
  shouldCancelAgentRequest,
  shouldCancelGuestRequest,
} from './guest-addresses.ts';

/** What the filter knows of its guest. */
export interface GuestFilterFacts {
  /** Whose tab it is. */
  readonly tabOf: 'user' | 'agent';
  /** The addresses of the app's own services. */
  readonly protectedUrls: readonly string[];
}

declare const decideBy: (rule: RequestRule) => void;

decideBy((request, facts) => refusalOf(request, facts as GuestFilterFacts));

/** For a document of an agent's tab it is an `AgentBlockReason`. */
function refusalOf(
  { address, resource }: GuestRequest,
  { tabOf, protectedUrls }: GuestFilterFacts,
): string | undefined {
  const isMainFrame = resource === 'main-frame';
  if (tabOf === 'user') {
    const refused = isMainFrame
      ? !isAllowedGuestNavigation(address, protectedUrls)
      : shouldCancelGuestRequest(address, protectedUrls);
    return refused ? 'address' : undefined;
  }
  if (isMainFrame || resource === 'sub-frame') {
    return agentFrameNavigationBlock(address, isMainFrame, protectedUrls);
  }
  return shouldCancelAgentRequest(address, protectedUrls) ? 'address' : undefined;
}
