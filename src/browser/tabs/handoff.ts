import { errorClassOf } from '../../common/errors.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import {
  AGENT_HANDOFF_REASONS,
  AgentBrowserError,
  type AgentHandoff,
  type AgentHandoffReason,
  badRequest,
  parseHandoffRequest,
} from '../../page-automation/index.ts';
import type { AgentTab, AgentTabAction } from './agent-tab.ts';
import { publishLock, untilAgentHolds } from './tab-lock.ts';

/** Asks the user to do something on the page that the agent cannot do, and waits for them. */
export const handoff: AgentTabAction = async (context, { reason, details }) => {
  const { host, tab, signal } = context;
  const request = parseHandoffRequest(reason, details);
  if (!request) throw badRequest(`reason must be one of ${AGENT_HANDOFF_REASONS.join(', ')}`);
  await host.waitForHandBack(tab, request, signal);
  return host.pageInfo(tab);
};

export interface HandBackOptions {
  readonly windowHidden: () => boolean;
  /** Returns whether the user works in the main window, and so sees the request on the page. */
  readonly windowFocused: () => boolean;
  /** Asks the user outside the window. */
  readonly notify: (handoff: {
    readonly sessionId: string;
    readonly reason: AgentHandoffReason;
  }) => void;
  readonly log: AgentBrowserLog;
}

export async function waitForHandBack(
  tab: AgentTab,
  request: AgentHandoff,
  signal: AbortSignal,
  { windowHidden, windowFocused, notify, log }: HandBackOptions,
): Promise<void> {
  const { sessionId } = tab;
  const wasAgents = tab.holder === 'agent';
  tab.holder = 'user';
  tab.handoff = request;
  publishLock(tab);
  log(`handoff requested; session=${sessionId} reason=${request.reason}`);
  if (windowHidden()) log(`handoff waits for the hidden window; session=${sessionId}`);
  if (!windowFocused()) {
    try {
      notify({ sessionId, reason: request.reason });
    } catch (error) {
      log('handoff notification failed', errorClassOf(error));
    }
  }
  try {
    await untilAgentHolds(tab, signal);
  } catch (error) {
    if (tab.handoff === request && !tab.lost) {
      tab.handoff = undefined;
      // A user who had taken over the tab before the request keeps it.
      if (wasAgents) tab.holder = 'agent';
      publishLock(tab);
      tab.waiters.wake();
    }
    if (error instanceof AgentBrowserError && error.code === 'handoff-cancelled') {
      log(`handoff cancelled; session=${sessionId}`);
    }
    throw error;
  }
}
