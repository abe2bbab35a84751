import type { Protocol } from 'devtools-protocol';
import type {
  ActionArguments,
  AutomatedPage,
  PageHost,
  PageInfo,
  PageTab,
} from '../../page-automation/index.ts';
import type { ChromeCaller } from '../caller.ts';
import type { ChromeConnection } from '../connection.ts';

/**
 * A tab in the group of a session. The object stays the same as long as the tab stays in the group.
 */
export interface ChromeTab extends PageTab, AutomatedPage {
  readonly tabId: number;
  /** Connection on which the extension has listed the tab. */
  readonly link: ChromeConnection;
  /** The latest address from Chrome or from the page itself. */
  url: string;
  title: string;
}

/** The user's Chrome, as seen by the actions on pages. */
export interface ChromeTabHost extends PageHost {
  command(
    tab: ChromeTab,
    method: string,
    parameters: object | undefined,
    signal: AbortSignal,
  ): Promise<Readonly<Record<string, unknown>>>;
  pageInfo(tab: ChromeTab): PageInfo;
  /** Throws if the agent may never open the address. */
  assertAddress(tab: ChromeTab, address: string): void;
  /** Rejects if the agent may not read the page, also because of the user's rules. */
  assertReadable(tab: ChromeTab, address: string): Promise<void>;
  /**
   * Hides the overlay while `run` works, so that it neither gets the agent's clicks nor appears in
   * screenshots. Rejects without calling `run` if the overlay cannot be hidden.
   */
  withoutOverlay<Result>(
    tab: ChromeTab,
    signal: AbortSignal,
    run: () => Promise<Result>,
  ): Promise<Result>;
  /**
   * Brings the tab to the front, unless the user is using the computer: what they type elsewhere
   * would go into the page. Resolves also if Chrome cannot do it.
   */
  focusTab(tab: ChromeTab, signal: AbortSignal): Promise<void>;
  /** Returns true if the tab keeps loading pages that the agent has not asked for. */
  isReloading(tab: ChromeTab): boolean;
  /**
   * Opens the address without the DevTools protocol, which Chrome refuses on some pages. Returns
   * the same result as the command `Page.navigate`.
   */
  leavePage(
    tab: ChromeTab,
    address: string,
    signal: AbortSignal,
  ): Promise<Protocol.Page.NavigateResponse>;
  /** Waits until the page has loaded, and forgets the refs if its address has changed. */
  settle(tab: ChromeTab, signal: AbortSignal): Promise<void>;
}

export type ChromeWrite = (
  tab: ChromeTab,
  caller: ChromeCaller,
  values: ActionArguments,
  signal: AbortSignal,
) => Promise<object>;

/** The tools that change a page. */
export interface ChromeWrites {
  readonly computer: ChromeWrite;
  readonly formInput: ChromeWrite;
  readonly fileUpload: ChromeWrite;
}
