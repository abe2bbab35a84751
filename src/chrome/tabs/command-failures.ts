import { describeError, errorClassOf, errorCode } from '../../common/errors.ts';
import {
  AgentBrowserError,
  type AgentBrowserLog,
  noTextField,
  secretField,
} from '../../page-automation/index.ts';
import type { ChromeConnection } from '../connection.ts';
import { ChromeToolError } from '../tool-error.ts';
import { describeTab } from './address-policy.ts';
import type { ChromeTab } from './chrome-tab.ts';
import {
  chromeTabOwnedError,
  chromeUnavailable,
  extensionSiteRefusal,
  isTabOwnedCode,
  userTabError,
} from './tab-errors.ts';

const TAB_GONE = /no tab with (?:given )?id|tab was closed|cannot access a closed tab/i;

/**
 * Returns the error for the agent when a command has failed. Errors of the page itself are returned
 * unchanged.
 */
export function commandFailure(error: unknown, tab: ChromeTab, log: AgentBrowserLog): unknown {
  const { tabId, link } = tab;
  const code = errorCode(error);
  if (isDisconnected(link, code)) return chromeUnavailable('extension-not-connected');
  if (isTabOwnedCode(code)) {
    log(`the extension refused a tab of the other driver; ${describeTab(tab)} code=${code}`);
    return chromeTabOwnedError(code, tabId);
  }
  const siteRefusal = extensionSiteRefusal(code);
  if (siteRefusal) {
    log(`the extension's website rules refused a command; ${describeTab(tab)} code=${code}`);
    return siteRefusal;
  }
  if (code === 'password-field') return secretField();
  if (code === 'no-text-field') return noTextField();
  if (code === 'persons-focus') return focusMoved();
  if (/different extension/i.test(describeError(error))) {
    return new PageNotDebuggable(
      tabId,
      'another extension, such as a password manager, shows something in it. The user can switch that extension off for this site.',
    );
  }
  // Happens when a click leads to another program. The command may have been executed in part.
  if (/detached while handling/i.test(describeError(error))) {
    return new AgentBrowserError(
      'timeout',
      'Chrome disconnected from the page during this action, so it is unknown whether it was done. Call read_page to check before you try again.',
    );
  }
  if (code !== 'tab-gone' && !TAB_GONE.test(describeError(error))) return error;
  return new AgentBrowserError(
    'tab-crashed',
    `Chrome tab ${tabId} was closed. Call tabs_context, and open a page again if you need it.`,
  );
}

function focusMoved(): ChromeToolError {
  return new ChromeToolError(
    'focus-moved',
    'the user has used this page since your last click, so the focus may have moved. Nothing more was typed. Click the field again, then type.',
  );
}

/**
 * Thrown if Chrome refuses the DevTools protocol on a page. The tab can still open another address.
 */
export class PageNotDebuggable extends ChromeToolError {
  override readonly name = 'PageNotDebuggable';

  constructor(tabId: number, why: string) {
    super(
      'debugger-unavailable',
      `Chrome does not let Orvane AI work on the page in tab ${tabId}: ${why} Nothing was done. You can leave the page with navigate.`,
    );
  }
}

/** Returns the error for the agent when Chrome does not let the extension attach its debugger. */
export function attachFailure(error: unknown, tab: ChromeTab, log: AgentBrowserLog): unknown {
  log(`debugger attach failed; ${describeTab(tab)}`, errorClassOf(error));
  const failure = commandFailure(error, tab, log);
  if (failure !== error) return failure;
  const reason = describeError(error);
  if (/already attached/i.test(reason)) {
    return new ChromeToolError(
      'debugger-unavailable',
      `Chrome would not let Orvane AI attach to tab ${tab.tabId} (another debugger — DevTools or another extension — is attached to it). Nothing was done. Ask the user to close DevTools on that tab, or use another tab.`,
    );
  }
  return new PageNotDebuggable(
    tab.tabId,
    'it is one of the pages that belong to Chrome, such as the Web Store.',
  );
}

/** Returns the error for the agent when a request about tabs has failed. */
export function requestFailure(
  error: unknown,
  { link, method, tabId }: { link: ChromeConnection; method: string; tabId: number | undefined },
  log: AgentBrowserLog,
): Error {
  const code = errorCode(error);
  if (isDisconnected(link, code)) return chromeUnavailable('extension-not-connected');
  if (isTabOwnedCode(code)) {
    log(`the extension refused a tab of the other driver; request=${method} code=${code}`);
    return chromeTabOwnedError(code, tabId);
  }
  if (code === 'user-tab') {
    log(`the extension kept a tab the user brought in open; request=${method} tab=${tabId}`);
    return userTabError(tabId);
  }
  const siteRefusal = extensionSiteRefusal(code);
  if (siteRefusal) return siteRefusal;
  log(`extension request ${method} failed`, errorClassOf(error));
  return new ChromeToolError(
    'unavailable',
    'the Orvane AI extension could not do that in Chrome; try again, or call tabs_context.',
  );
}

function isDisconnected(link: ChromeConnection, code: string | undefined): boolean {
  return link.closed || code === 'extension-disconnected';
}
