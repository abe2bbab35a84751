import {
  AgentBrowserError,
  attachToPage,
  suppressFileDialogs,
} from '../../page-automation/index.ts';
import { type AgentTab, pageLost } from './agent-tab.ts';
import { AGENT_BROWSER_IPC } from './page-api.ts';

/** Attaches the debugger to the tab's page. */
export async function attach(tab: AgentTab, signal?: AbortSignal): Promise<void> {
  await attachToPage(tab, signal);
  applyHolder(tab);
}

/** Applies the tab's holder, and pushes it to the page that shows the tab. */
export function publishLock(tab: AgentTab): void {
  const { owner, lease, holder, handoff } = tab;
  owner.push(AGENT_BROWSER_IPC.lock, { lease, holder, ...(handoff && { handoff }) });
  applyHolder(tab);
}

/**
 * The user gets file dialogs and their own clipboard in the tab. The agent gets neither of them.
 */
function applyHolder(tab: AgentTab): void {
  const isAgents = tab.holder === 'agent';
  suppressFileDialogs(tab, isAgents);
  tab.guest.setAgentClipboard(isAgents ? tab.clipboard : undefined);
}

/** Resolves when the agent has the tab, however long the user needs it. */
export async function untilAgentHolds(tab: AgentTab, signal: AbortSignal): Promise<void> {
  while (tab.holder === 'user' && !tab.lost) await tab.waiters.wait(signal, handoffCancelledError);
  if (tab.lost) throw pageLost();
}

function handoffCancelledError(): AgentBrowserError {
  return new AgentBrowserError(
    'handoff-cancelled',
    'The session was cancelled while the user was using the browser tab; nothing ran.',
  );
}
