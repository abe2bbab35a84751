import type {
  ActionArguments,
  AutomatedPage,
  PageHost,
  PageInfo,
  PageTab,
} from '../../page-automation/index.ts';
import type { ChromeCaller } from '../caller.ts';
import type { ChromeConnection } from '../connection.ts';

/** A tab in the group of a conversation: the same object as long as it stays there. */
export interface ChromeTab extends PageTab, AutomatedPage {
  readonly tabId: number;
  /** The connection that it was seen on. */
  readonly link: ChromeConnection;
  /** As last heard from Chrome or read from the page. */
  url: string;
  title: string;
}

/** The person's Chrome, as whoever works on one of its tabs knows it. */
export interface ChromeTabHost extends PageHost {
  command(
    tab: ChromeTab,
    method: string,
    parameters: object | undefined,
    signal: AbortSignal,
  ): Promise<Readonly<Record<string, unknown>>>;
  pageInfo(tab: ChromeTab): PageInfo;
  /** Throws for an address that the agent may never be at. */
  assertAddress(tab: ChromeTab, address: string): void;
  /** Rejects for one that it may not read, which the person's rules say, too. */
  assertReadable(tab: ChromeTab, address: string): Promise<void>;
  /**
   * What the extension draws is neither in the way of the agent's mouse nor in its pictures. Nothing is run
   * when it does not step aside.
   */
  withoutOverlay<Result>(
    tab: ChromeTab,
    signal: AbortSignal,
    run: () => Promise<Result>,
  ): Promise<Result>;
  /**
   * Brings the tab to the front unless somebody uses the computer: what they type elsewhere would go into the page.
   * Never rejects because Chrome cannot do it.
   */
  focusTab(tab: ChromeTab, signal: AbortSignal): Promise<void>;
  /** Returns true if the tab loads one page after the other, which the agent has not asked for. */
  isReloading(tab: ChromeTab): boolean;
  /** Opens the address without the DevTools protocol, which Chrome refuses on some pages. */
  leavePage(tab: ChromeTab, address: string, signal: AbortSignal): Promise<void>;
  /** Waits for a load that is on its way, and forgets the refs when it led to another address. */
  settle(tab: ChromeTab, signal: AbortSignal): Promise<void>;
}

export type ChromeWrite = (
  tab: ChromeTab,
  caller: ChromeCaller,
  values: ActionArguments,
  signal: AbortSignal,
) => Promise<object>;

/** What changes a page. */
export interface ChromeWrites {
  readonly computer: ChromeWrite;
  readonly formInput: ChromeWrite;
  readonly fileUpload: ChromeWrite;
}
