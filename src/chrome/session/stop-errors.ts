import { ChromeToolError } from '../tool-error.ts';

/** Thrown after the user has pressed "Stop". The agent cannot use Chrome again in this turn. */
export class ChromeUserStopped extends ChromeToolError {
  override readonly name = 'ChromeUserStopped';

  constructor() {
    super(
      'user-stopped',
      'The user pressed Stop (停止) in Chrome: browser use in Chrome is over for this turn. Nothing more was done in Chrome. Do not call Chrome tools again in this turn; tell the user what was done so far and wait for their next message.',
    );
  }
}

/** Thrown after the user has cancelled Chrome's own debugging bar. */
export class ChromeUserReclaimed extends ChromeToolError {
  override readonly name = 'ChromeUserReclaimed';

  constructor() {
    super(
      'user-reclaimed',
      'The user took the pages back in Chrome (你在 Chrome 里收回了页面: they cancelled the debugging bar). Nothing more was done in Chrome, and your tab group was handed back to them. Do not call Chrome tools again in this turn; tell the user 「你在 Chrome 里收回了页面」 and what was done so far. If they later ask for more in Chrome, a new tab group is opened then.',
    );
  }
}

/** Thrown if the caller has cancelled, or its turn has ended. */
export class ChromeWaitCancelled extends ChromeToolError {
  override readonly name = 'ChromeWaitCancelled';

  constructor() {
    super('cancelled', 'the browser request was cancelled');
  }
}
