import type { BlockedPageAction } from '../platform/index.ts';
import { clip } from './actions/clip.ts';

/** In words for the agent. */
export function describeBlockedAction(action: BlockedPageAction): string {
  const what = 'address' in action ? clip(action.address) : JSON.stringify(clip(action.text));
  switch (action.type) {
    case 'download':
      return `The page wanted to download ${what}, which was refused: no files are saved from this tab. Tell the user the address if they need the file.`;
    case 'form':
      return `The page wanted to send a form to ${what} in a new window, which this tab does not have, so nothing was sent. Tell the user if they should do it in their own browser.`;
    case 'program':
      return `The page wanted to open ${what}, which this tab cannot show, so nothing was opened. It may need another app: tell the user if they should open it themselves.`;
    case 'alert':
      return `The page showed a message: ${what}.`;
    case 'confirm':
    case 'prompt':
      return `The page asked: ${what}, and "Cancel" was answered. To let the user answer, call browser_request_handoff with reason "decision" and ask them to do this step.`;
  }
}
