// Runs inside the browser process as `RequestFilter.script`, to decide on each request without a
// round trip.
import type { GuestRequest, RequestRule } from '../../platform/index.ts';
import {
  agentFrameNavigationBlock,
  isAllowedGuestNavigation,
  shouldCancelAgentRequest,
  shouldCancelGuestRequest,
} from './guest-addresses.ts';

/** Facts about the guest that the filter works for. */
export interface GuestFilterFacts {
  /** Whether the user or the agent opened the tab. */
  readonly tabOf: 'user' | 'agent';
  /** The addresses of the app's own services. */
  readonly protectedUrls: readonly string[];
}

declare const decideBy: (rule: RequestRule) => void;

decideBy((request, facts) => refusalOf(request, facts as GuestFilterFacts));

/**
 * Returns why a request must be blocked. For a document in an agent's tab, this is an
 * `AgentBlockReason`.
 */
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
