import { AgentBrowserError } from '../agent-browser-error.ts';
import { type AgentTab, pageLost } from './agent-tab.ts';
import { AGENT_BROWSER_IPC } from './channels.ts';
import { attachQuietly, holdFileDialogs } from './page-dialogs.ts';

/** Lets the agent work in the tab's page. */
export async function attach(tab: AgentTab, signal?: AbortSignal): Promise<void> {
  await attachQuietly(tab, signal);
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
  holdFileDialogs(tab, isAgents);
  tab.guest.separateClipboard(isAgents);
}

/** However long the person needs the tab. */
export async function untilAgentHolds(tab: AgentTab, signal: AbortSignal): Promise<void> {
  while (tab.holder === 'user' && !tab.lost) await untilWoken(tab, signal);
  if (tab.lost) throw pageLost();
}

/** Whoever waits looks again. */
export function wake({ waiters }: AgentTab): void {
  const waiting = [...waiters];
  waiters.clear();
  for (const resume of waiting) resume();
}

async function untilWoken({ waiters }: AgentTab, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const cancel = () =>
    reject(
      new AgentBrowserError(
        'handoff-cancelled',
        'The session was cancelled while the user was using the browser tab; nothing ran.',
      ),
    );
  waiters.add(resume);
  function resume(): void {
    resolve();
  }
  signal.addEventListener('abort', cancel);
  if (signal.aborted) cancel();
  await promise.finally(() => {
    waiters.delete(resume);
    signal.removeEventListener('abort', cancel);
  });
}
