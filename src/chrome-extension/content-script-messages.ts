import type { ChromeConfirmAnswer } from '../chrome/confirmation.ts';
import type { ChromeDisplaySnapshot, ChromeSessionDisplay } from '../chrome/display.ts';

/**
 * The script for all documents of the agent's tabs. It does nothing where it is running already.
 */
export const CONTENT_SCRIPT = 'in-page.js';

/**
 * Time without a key press after which the user has stopped typing. People who write a letter also
 * pause to think, without looking at the screen.
 */
export const TYPING_PAUSE_MS = 4000;
/** Timeout for Chrome to come to the front. It needs up to this time on a busy computer. */
export const ARRIVAL_TIMEOUT_MS = 5000;

/** State that the overlay of a page shows. */
export interface OverlayState extends Pick<ChromeDisplaySnapshot, 'theme' | 'locale'> {
  readonly session?: ChromeSessionDisplay | undefined;
  /** Reason why the agent does not get this tab. */
  readonly refusal?: TabRefusal | undefined;
  /** True while the agent uses the mouse or takes a screenshot. The overlay is hidden then. */
  readonly yielded: boolean;
  /**
   * Set before and after the agent brings the tab to the front. Until the user stops typing for the
   * previous window, the page gets no keys. "returned" ends that, because the user has clicked in the
   * tab, or has left it and come back.
   */
  readonly arrival?: 'expected' | 'done' | 'returned' | undefined;
  /** Sequence number, which increases with each state. */
  readonly number: number;
}

export interface TabRefusal {
  readonly code: string;
  readonly host?: string;
  readonly limit?: number;
}

export type ControlAction = 'pause' | 'resume' | 'stop';

/**
 * Messages from a page. The page's renderer process may have forged them, so they count for that
 * page's tab only.
 */
export type ContentScriptMessage =
  | { readonly kind: 'input'; readonly input: 'key' | 'pointer'; readonly ownPress: boolean }
  | { readonly kind: 'control'; readonly action: ControlAction }
  | { readonly kind: 'answer'; readonly id: string; readonly answer: ChromeConfirmAnswer }
  | { readonly kind: 'reveal' }
  /** Sent when the user has typed a key that was meant for another window. */
  | { readonly kind: 'stray-key' }
  /** Sent when the page shows the state with this number. All earlier states are outdated. */
  | { readonly kind: 'shown'; readonly number: number };
