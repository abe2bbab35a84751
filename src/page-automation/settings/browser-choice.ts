import { isOneOf, isRecord } from '../../common/records.ts';

export const BROWSER_KINDS = ['builtin', 'chrome'] as const;

/** Which browser the agent uses: the app's own, or the person's Chrome. */
export interface BrowserChoice {
  readonly browser: (typeof BROWSER_KINDS)[number];
}

export const DEFAULT_BROWSER_CHOICE: BrowserChoice = { browser: 'builtin' };

export function parseBrowserChoice(value: unknown): BrowserChoice | undefined {
  if (!isRecord(value) || Object.keys(value).length !== 1) return undefined;
  return isOneOf(BROWSER_KINDS, value.browser) ? { browser: value.browser } : undefined;
}
