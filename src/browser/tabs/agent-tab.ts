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
  WriteTarget,
} from '../../page-automation/index.ts';
import { AgentBrowserError } from '../../page-automation/index.ts';
import type { GuestHost, GuestTab } from '../actions/guest-host.ts';
import type { TabHolder } from './channels.ts';

/** The one tab of an agent session. */
export interface AgentTab extends GuestTab, AutomatedPage {
  readonly lease: string;
  /** The agent's own, in this conversation. */
  readonly clipboard: SeparateClipboard;
  /** The document that shows it. */
  readonly owner: RequestSender;
  /** What the page held is gone, and nothing may be done there any more. */
  lost: boolean;
  /** Its end has begun, which happens once. */
  closed: boolean;
  holder: TabHolder;
  handoff: AgentHandoff | undefined;
  /** What the agent is told with the next result. */
  readonly notes: string[];
  /** Of whoever waits for the holder to change. */
  readonly waiters: Waiters;
}

/** What the actions of the built-in browser alone are given. */
export interface AgentTabHost extends GuestHost {
  readonly navigationTimeoutMs: number;
  readonly log: AgentBrowserLog;
  protectedUrls(): readonly string[];
  /** Rejects where the person's rules forbid it. */
  assertSite(tab: AgentTab, address: string, access: SiteAccess): Promise<AllowedSite>;
  /** Leaves the tab to the person until they hand it back. */
  waitForHandBack(tab: AgentTab, handoff: AgentHandoff, signal: AbortSignal): Promise<void>;
}

export type AgentTabAction = (
  context: ActionContext<AgentTabHost, AgentTab>,
  values: ActionArguments,
  judged?: WriteTarget,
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

/** As the agent sees it, also of a tab that has loaded nothing yet. */
export function visibleUrl(address: string): string {
  return address || 'about:blank';
}
