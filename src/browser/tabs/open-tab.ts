import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { RequestSender } from '../../common/page-channel.ts';
import { createWaiters } from '../../common/waiters.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import type {
  AgentBrowserLog,
  AgentClipboards,
  CdpTransport,
} from '../../page-automation/index.ts';
import { AgentBrowserError, hostOf, trackFrameLoads } from '../../page-automation/index.ts';
import type { Guest } from '../../platform/index.ts';
import type { BrowserGuests } from '../guests/browser-guests.ts';
import type { AgentTab } from './agent-tab.ts';
import { AGENT_BROWSER_IPC } from './page-api.ts';

export interface TabOpeningOptions {
  readonly guests: Pick<BrowserGuests, 'acquire' | 'guestOf' | 'release'>;
  readonly clipboards: Pick<AgentClipboards, 'of'>;
  readonly cdpTransport: (guest: Guest) => CdpTransport;
  readonly attachTimeoutMs: number;
  readonly commandTimeoutMs: number;
  readonly log: AgentBrowserLog;
}

/** The session that gets the tab. */
export interface AgentSession {
  readonly sessionId: string;
  readonly workspaceKey: string;
}

/** Opens a new web view in the document and waits until the agent can use it. */
export async function openTab(
  { sessionId, workspaceKey }: AgentSession,
  owner: RequestSender,
  signal: AbortSignal,
  options: TabOpeningOptions,
): Promise<AgentTab> {
  const { guests, log } = options;
  let tab: AgentTab | undefined;
  const { lease, partition } = await guests.acquire(owner, workspaceKey, {
    onNavigationBlocked(reason, url, isMainFrame) {
      const frame = isMainFrame ? 'main' : 'sub';
      log(
        `navigation blocked; session=${sessionId} reason=${reason} host=${hostOf(url)} frame=${frame}`,
      );
      if (isMainFrame && tab) tab.blocked = reason;
    },
  });
  owner.push(AGENT_BROWSER_IPC.open, { lease, partition, sessionId });
  try {
    const limit = (milliseconds: number) => ({ milliseconds, exceeded: noWindowError, signal });
    const guest = await withTimeout(limit(options.attachTimeoutMs), () => guests.guestOf(lease));
    const cdp = options.cdpTransport(guest);
    const [page] = await withTimeout(limit(options.commandTimeoutMs), () => cdp.targets(signal));
    if (!page) throw noWindowError();
    const target = page.targetId;
    tab = {
      sessionId,
      workspaceKey,
      lease,
      clipboard: options.clipboards.of(sessionId),
      owner,
      guest,
      cdp,
      target,
      untilFramesLoaded: trackFrameLoads(cdp),
      refs: new Map(),
      blocked: undefined,
      lost: false,
      closed: false,
      catchesFileDialog: false,
      holder: 'agent',
      handoff: undefined,
      notes: [],
      waiters: createWaiters(),
    };
  } catch (error) {
    owner.push(AGENT_BROWSER_IPC.close, { lease });
    await guests.release(owner, lease).catch((failure: unknown) => {
      log('releasing an unattached agent tab failed', errorClassOf(failure));
    });
    throw error instanceof AgentBrowserError || signal.aborted ? error : noWindowError();
  }
  log(`agent tab opened; session=${sessionId}`);
  return tab;
}

export function noWindowError(): AgentBrowserError {
  return new AgentBrowserError(
    'unavailable',
    `the ${BRAND_SHORT_NAME} window is not showing the app right now (it may be signing in or reloading), so no browser tab can open. Ask the user to open the ${BRAND_SHORT_NAME} window, then try again.`,
  );
}
