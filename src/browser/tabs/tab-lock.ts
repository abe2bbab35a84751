import {
  AgentBrowserError,
  attachWithoutDialogs,
  suppressFileDialogs,
} from '../../page-automation/index.ts';
import { type AgentTab, pageLost } from './agent-tab.ts';
import { AGENT_BROWSER_IPC } from './channels.ts';

/** Lets the agent work in the tab's page. */
export async function attach(tab: AgentTab, signal?: AbortSignal): Promise<void> {
  await attachWithoutDialogs(tab, signal);
  setSurroundings(tab);
}

/** Tells the page that shows the tab who has it now, and has the tab's own page behave accordingly. */
export function publishLock(tab: AgentTab): void {
  const { owner, lease, holder, handoff } = tab;
  owner.push(AGENT_BROWSER_IPC.lock, { lease, holder, ...(handoff && { handoff }) });
  setSurroundings(tab);
}

/** A person chooses files, copies and pastes there as in any browser. The agent gets nothing of theirs. */
function setSurroundings(tab: AgentTab): void {
  const isAgents = tab.holder === 'agent';
  suppressFileDialogs(tab, isAgents);
  tab.guest.setDriven(isAgents ? tab.clipboard : undefined);
}

/** However long the person needs the tab. */
export async function untilAgentHolds(tab: AgentTab, signal: AbortSignal): Promise<void> {
  while (tab.holder === 'user' && !tab.lost) await tab.waiters.wait(signal, handoffCancelled);
  if (tab.lost) throw pageLost();
}

function handoffCancelled(): AgentBrowserError {
  return new AgentBrowserError(
    'handoff-cancelled',
    'The session was cancelled while the user was using the browser tab; nothing ran.',
  );
}
