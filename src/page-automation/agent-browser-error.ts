export type AgentBrowserErrorCode =
  /** An argument, or the request itself, is malformed; nothing was done. */
  | 'bad-request'
  /** The element is not the one that the agent has read of, or is gone. */
  | 'stale-ref'
  /** The element is hidden, disabled, or of another kind than the action needs. */
  | 'not-interactable'
  | 'password-field'
  | 'capture-too-large'
  | 'unavailable'
  | 'timeout'
  /** The main window is hidden, so that the page draws nothing. */
  | 'window-hidden'
  | 'stale-cursor'
  /** No rule of the person's own: the address is never open to the agent. */
  | 'blocked-url'
  | 'navigation-failed'
  /** What the page held is lost. */
  | 'tab-crashed'
  | 'tab-limit'
  | 'handoff-cancelled'
  | 'confirmation-required'
  | 'site-blocked'
  | 'site-read-only';

/**
 * What an action on a page tells the agent when it does not happen: what went wrong, whether anything
 * was done, and what to call next.
 */
export class AgentBrowserError extends Error {
  override readonly name = 'AgentBrowserError';
  readonly code: AgentBrowserErrorCode;

  constructor(code: AgentBrowserErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
