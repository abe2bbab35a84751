/** Time limit of one command to a page. All layers that the command passes through share it. */
export interface Deadline {
  /** Aborts when the time is over or the request was cancelled. Send nothing afterwards. */
  readonly signal: AbortSignal;
  /**
   * Call when the command begins to wait for the user, and when it goes on to the page. Each of them
   * gets the whole time, and the error names the one that was late.
   */
  readonly waitFor?: (whom: 'user' | 'page') => void;
}
