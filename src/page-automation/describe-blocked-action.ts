import type { BlockedPageAction } from '../platform/index.ts';
import { clip } from './actions/clip.ts';

/** Describes for the agent what a page attempted and why nothing happened. */
export function describeBlockedAction(action: BlockedPageAction): string {
  const what = 'address' in action ? clip(action.address) : JSON.stringify(clip(action.text));
  switch (action.type) {
    case 'download':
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
