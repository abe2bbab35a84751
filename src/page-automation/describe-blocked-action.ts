import type { BlockedPageAction } from '../platform/index.ts';
import { clip } from './actions/clip.ts';

/** What the agent can do about a file or window that exists only in the page. */
const NO_ADDRESS =
  'It exists only in this page and has no address that you could open or pass on. If it is needed, ask the user to do this step in their own browser.';

/** Returns true for addresses of files that a page has made itself, which work only there. */
function isMadeByPage(address: string): boolean {
  return /^(about|blob|data):/i.test(address);
}

/** Describes for the agent a new window that the page wanted to open. */
export function describeBlockedWindow(address: string): string {
  const refusal = 'New windows are not available, so it was not opened.';
  // Many pages open an empty window at once, and give it an address when their server has answered.
  if (address === 'about:blank') {
    return `The page tried to open an empty new window, usually to show something in it a moment later. ${refusal} The rest of this step may have been done, so check that before you repeat it. If you need what the window would have shown, look for a link to it, or ask the user to open it in their own browser.`;
  }
  return isMadeByPage(address)
    ? `The page tried to open a new window with its own content. ${refusal} ${NO_ADDRESS}`
    : `The page tried to open ${clip(address)} in a new window. ${refusal} If you need it, call browser_navigate with that address.`;
}

/** Describes for the agent what a page attempted and why nothing happened. */
export function describeBlockedAction(action: BlockedPageAction): string {
  const what = 'address' in action ? clip(action.address) : JSON.stringify(clip(action.text));
  switch (action.type) {
    case 'download':
      if (isMadeByPage(action.address)) {
        return `The page tried to download a file that it has made itself. Downloads are not available in this tab, so nothing was saved. ${NO_ADDRESS}`;
      }
      return `The page tried to download ${what}. Downloads are not available in this tab, so nothing was saved. If the user needs the file, give them the address.`;
    case 'form':
      return `The page tried to submit a form to ${what} in a new window. New windows are not available, so nothing was sent. If it is needed, ask the user to do this step in their own browser.`;
    case 'program':
      return `The page tried to open ${what}, which this tab cannot show, so nothing was opened. It may need another app. If it is needed, ask the user to open it.`;
    case 'alert':
      return `The page showed a message: ${what}.`;
    case 'confirm':
    case 'prompt':
      return `The page asked ${what} in a dialog, which was answered with "Cancel". If the user should answer it, call browser_request_handoff with reason "decision" and ask them to do this step.`;
  }
}
