import { clip, describeBlockedAction } from '../../page-automation/index.ts';
import type { AgentTab } from './agent-tab.ts';

/** Nobody reads on, and a page can open dialogs without end. */
const MOST_NOTES = 5;

/** Notes what the tab's page does not get while the agent works there: it would take it for done. */
export function noteBlockedActions(tab: AgentTab): void {
  const note = (text: string) => {
    if (tab.holder === 'agent' && tab.notes.length < MOST_NOTES) tab.notes.push(text);
  };
  tab.guest.onNewWindow((address) =>
    note(
      `The page wanted to open ${clip(address)} in a new window, which did not happen: this tab is the only one. Open it with browser_navigate if it is needed.`,
    ),
  );
  tab.guest.onBlockedAction((action) => note(describeBlockedAction(action)));
}

/** For a result of the agent's. Each is told once. */
export function takeNotes({ notes }: AgentTab): { readonly note?: string } {
  const told = notes.splice(0);
  return told.length > 0 ? { note: told.join(' ') } : {};
}
