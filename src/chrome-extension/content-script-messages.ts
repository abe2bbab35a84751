import type { ChromeConfirmAnswer } from '../chrome/confirmation.ts';
import type { ChromeDisplaySnapshot, ChromeSessionDisplay } from '../chrome/display.ts';

/** Runs in the documents of the agent's tabs. Where it does already, it does nothing. */
export const CONTENT_SCRIPT = 'in-page.js';

/** Longer than between two keys of somebody who types, shorter than anybody needs to notice another window. */
export const TYPING_PAUSE_MS = 500;
/** A busy computer takes this long to bring Chrome to the front. */
export const ARRIVAL_TIMEOUT_MS = 5000;

/** What one page shows of the agent. */
export interface OverlayState extends Pick<ChromeDisplaySnapshot, 'theme' | 'locale'> {
  readonly session?: ChromeSessionDisplay | undefined;
  /** Why the agent may not have this tab. */
  readonly refusal?: TabRefusal | undefined;
  /** The agent's mouse is on its way: nothing of ours may lie under it. */
  readonly yielded: boolean;
  /** The agent is about to bring the tab to the front, or has done so, whatever the user is typing elsewhere. */
  readonly arrival?: 'expected' | 'done' | undefined;
  /** Each has its own, the latest the highest. */
  readonly number: number;
}

export interface TabRefusal {
  readonly code: string;
  readonly host?: string;
  readonly limit?: number;
}

export type ControlAction = 'pause' | 'resume' | 'stop';

/** What a page tells. The page's own process may have sent it, so it counts for that page's tab alone. */
export type ContentScriptMessage =
  | { readonly kind: 'input'; readonly input: 'key' | 'pointer'; readonly ownPress: boolean }
  | { readonly kind: 'control'; readonly action: ControlAction }
  | { readonly kind: 'answer'; readonly id: string; readonly answer: ChromeConfirmAnswer }
  | { readonly kind: 'reveal' }
  /** The user has typed a key that was meant for another window. */
  | { readonly kind: 'stray-key' }
  /** This view, and all before it, can be seen. */
  | { readonly kind: 'shown'; readonly number: number };
