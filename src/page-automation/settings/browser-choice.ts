import { isOneOf, isRecord } from '../../common/records.ts';

export const BROWSER_KINDS = ['builtin', 'chrome'] as const;

/** The browser that the agent uses: the built-in one or the user's Chrome. */
export interface BrowserChoice {
  readonly browser: (typeof BROWSER_KINDS)[number];
}

export const DEFAULT_BROWSER_CHOICE: BrowserChoice = { browser: 'builtin' };

export function parseBrowserChoice(value: unknown): BrowserChoice | undefined {
  if (!isRecord(value) || Object.keys(value).length !== 1) return undefined;
  return isOneOf(BROWSER_KINDS, value.browser) ? { browser: value.browser } : undefined;
}
