import type { ChromeConfirmAnswer } from '../chrome/confirmation.ts';
import type { ChromeDisplaySnapshot, ChromeSessionDisplay } from '../chrome/display.ts';

/**
 * The script for all documents of the agent's tabs. It does nothing where it is running already.
 */
export const CONTENT_SCRIPT = 'in-page.js';

/**
 * Longer than the time between two keys while somebody types, and shorter than it takes to notice
 * another window.
 */
export const TYPING_PAUSE_MS = 500;
/** On a busy computer, Chrome needs up to this time to come to the front. */
export const ARRIVAL_TIMEOUT_MS = 5000;

/** What the overlay of a page shows. */
export interface OverlayState extends Pick<ChromeDisplaySnapshot, 'theme' | 'locale'> {
  readonly session?: ChromeSessionDisplay | undefined;
  /** Why the agent does not get this tab. */
  readonly refusal?: TabRefusal | undefined;
  /** True while the agent uses the mouse or takes a screenshot. The overlay is hidden then. */
  readonly yielded: boolean;
  /**
   * Set before and after the agent brings the tab to the front. Until the user stops typing for the
   * previous window, the page gets no keys.
   */
  readonly arrival?: 'expected' | 'done' | undefined;
  /** Increases with each state. */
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
  /** The user has typed a key that was meant for another window. */
  | { readonly kind: 'stray-key' }
  /** The page shows this state, so all earlier ones are outdated. */
  | { readonly kind: 'shown'; readonly number: number };
