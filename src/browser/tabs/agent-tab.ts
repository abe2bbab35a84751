import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import type { RequestSender } from '../../common/page-channel.ts';
import type { SeparateClipboard } from '../../common/separate-clipboard.ts';
import type { Waiters } from '../../common/waiters.ts';
import type {
  ActionArguments,
  ActionContext,
  AgentBrowserLog,
  AgentHandoff,
  AutomatedPage,
  SiteAccess,
  SiteDecision,
  SiteDenial,
  trackFrameLoads,
  WriteTarget,
} from '../../page-automation/index.ts';
import { AgentBrowserError } from '../../page-automation/index.ts';
import type { GuestHost, GuestTab } from '../actions/guest-host.ts';
import type { TabHolder } from './page-api.ts';

/** The tab of an agent session. Each session has one at most. */
export interface AgentTab extends GuestTab, AutomatedPage {
  readonly lease: string;
  /** The agent's clipboard in this conversation. */
  readonly clipboard: SeparateClipboard;
  /** The document that shows the tab. */
  readonly owner: RequestSender;
  readonly untilFramesLoaded: ReturnType<typeof trackFrameLoads>;
  /** True if the page is gone. No action can use this tab any more. */
  lost: boolean;
  /** True once closing has begun. */
  closed: boolean;
  /** True while a click of `file_upload` should open a file dialog. */
  catchesFileDialog: boolean;
  holder: TabHolder;
  handoff: AgentHandoff | undefined;
  /** Notes for the agent, which the next result includes. */
  readonly notes: string[];
  /** Requests that wait until the agent has the tab again. */
  readonly waiters: Waiters;
}

/** The built-in browser, as seen by `navigate` and `handoff`. */
export interface AgentTabHost extends GuestHost {
  readonly navigationTimeoutMs: number;
  readonly log: AgentBrowserLog;
  protectedUrls(): readonly string[];
  /** Rejects if the user's website rules forbid the access. */
  assertSite(tab: AgentTab, address: string, access: SiteAccess): Promise<AllowedSite>;
  /** Waits before an action that could disturb the user. See `untilPause` of the tab's guest. */
  untilPause(tab: AgentTab, isBeforeInput: boolean, signal: AbortSignal): Promise<void>;
  /** Gives the tab to the user and resolves when they hand it back. */
  waitForHandBack(tab: AgentTab, handoff: AgentHandoff, signal: AbortSignal): Promise<void>;
}

export type AgentTabAction = (
  context: ActionContext<AgentTabHost, AgentTab>,
  args: ActionArguments,
  checkedTarget?: WriteTarget,
) => Promise<object>;

export type AllowedSite = Exclude<SiteDecision, SiteDenial>;

export function isTabGone({ lost, guest }: AgentTab): boolean {
  return lost || guest.destroyed;
}

export function pageLost(): AgentBrowserError {
  return new AgentBrowserError(
    'tab-crashed',
    `The page state of this session's browser tab was lost (the tab closed or crashed, or the ${BRAND_SHORT_NAME} window reloaded). A new tab opens on the next browser call; navigate to the page again.`,
  );
}

/** Returns the address for the agent. A tab that has not loaded anything yet has an empty one. */
export function visibleUrl(address: string): string {
  return address || 'about:blank';
}
