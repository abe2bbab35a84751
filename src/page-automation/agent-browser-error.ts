export type AgentBrowserErrorCode =
  /** An argument or the request itself is invalid. Nothing was done. */
  | 'bad-request'
  /** The element has gone, or is not the one that the agent has read about. */
  | 'stale-ref'
  /** The element is hidden, disabled, or of the wrong kind for the action. */
  | 'not-interactable'
  | 'password-field'
  | 'capture-too-large'
  | 'unavailable'
  | 'timeout'
  /** The main window is hidden, so the page does not render. */
  | 'window-hidden'
  | 'stale-cursor'
  /** The app never lets the agent open this address, whatever the user's website rules say. */
  | 'blocked-url'
  | 'navigation-failed'
  /** The page is lost, with everything that was entered there. */
  | 'tab-crashed'
  | 'tab-limit'
  | 'handoff-cancelled'
  | 'confirmation-required'
  | 'site-blocked'
  | 'site-read-only';

/**
 * An error for the agent. Its message says what went wrong, whether anything was done, and what to
 * call next.
 */
export class AgentBrowserError extends Error {
  override readonly name = 'AgentBrowserError';
  readonly code: AgentBrowserErrorCode;

  constructor(code: AgentBrowserErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
