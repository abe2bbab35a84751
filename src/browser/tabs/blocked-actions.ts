import { describeBlockedAction, describeBlockedWindow } from '../../page-automation/index.ts';
import type { AgentTab } from './agent-tab.ts';

/** A page can open any number of dialogs. */
const MAX_NOTES = 5;

/**
 * Collects notes about what the page attempted and was not allowed to do. Without them, the agent
 * would believe that it happened.
 */
export function collectBlockedActions(tab: AgentTab): void {
  const note = (text: string) => {
    if (tab.holder === 'agent' && tab.notes.length < MAX_NOTES) tab.notes.push(text);
  };
  tab.guest.onNewWindow((address) => note(describeBlockedWindow(address)));
  tab.cdp.subscribe((event) => {
    const isFileDialog = event.kind === 'event' && event.method === 'Page.fileChooserOpened';
    if (isFileDialog && !tab.catchesFileDialog) {
      note(
        'The page asked for a file, and none was chosen. To upload one, use the file upload tool on the same element.',
      );
    }
  });
  tab.guest.onBlockedAction((action) => note(describeBlockedAction(action)));
}

/** Removes the notes from the tab and returns them for the next result. */
export function takeNotes({ notes }: AgentTab): { readonly note?: string } {
  const reported = notes.splice(0);
  return reported.length > 0 ? { note: reported.join(' ') } : {};
}
