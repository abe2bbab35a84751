import { errorClassOf } from '../../common/errors.ts';
import { createQueue } from '../../common/queue.ts';
import { isCount, isRecord, isText } from '../../common/records.ts';
import {
  type AgentBrowserError,
  type AgentBrowserLog,
  hostOf,
  isSessionId,
  urlHost,
} from '../../page-automation/index.ts';
import type { ChromeConnection } from '../connection.ts';
import { parseChromeTabList } from '../tab-info.ts';
import { describeTab, type TabLogContext } from './address-policy.ts';
import { MAX_CHROME_TABS_PER_SESSION, type TabGroups } from './tab-groups.ts';

export interface TabClaimsOptions {
  readonly groups: Pick<TabGroups, 'groupOf' | 'release' | 'refusedTab'>;
  readonly refusalFor: (
    address: string,
    logContext: TabLogContext,
  ) => Promise<AgentBrowserError | undefined>;
  readonly log: AgentBrowserLog;
}

/**
 * Accepts or refuses tabs that the user drags into a session's group, and releases those that they
 * drag out.
 */
export interface TabClaims {
  /** Starts to follow a connection. Further calls with the same one do nothing. */
  watch(connection: ChromeConnection): void;
}

interface TabGroupChange extends TabLogContext {
  readonly url: string;
  /** Code for the reason why the extension kept the tab out of the group. */
  readonly code: string | undefined;
}

const REQUEST_TIMEOUT_MS = 15_000;
const MAX_NOTES = 5;
const NEW_TAB = 'A new tab appeared in your group, opened by a page or added by the user.';

export function createTabClaims({ groups, refusalFor, log }: TabClaimsOptions): TabClaims {
  const watched = new WeakSet<ChromeConnection>();

  async function refuse(
    link: ChromeConnection,
    change: TabGroupChange,
    code: string,
    why: { readonly host: string } | { readonly limit: number },
  ): Promise<void> {
    const { tabId, sessionId, url } = change;
    log(
      `refused a tab dragged into a group; ${describeTab(change)} code=${code} host=${hostOf(url)}`,
    );
    // Must happen first, so that the agent loses the tab even if the request fails.
    groups.release(link, tabId);
    const reason =
      'limit' in why
        ? `you already have ${why.limit} tabs, the most you can use. If you need this page, close a tab with tabs_close, then open the page again.`
        : 'you are not allowed to use its page.';
    addNote(change, `${NEW_TAB} It was handed back to the user: ${reason}`);
    await ask(link, 'tabs.refuse', { tabId, sessionId, code, ...why });
  }

  async function handleGrouped(link: ChromeConnection, change: TabGroupChange): Promise<void> {
    const { sessionId, url } = change;
    const refusal = await refusalFor(url, change);
    if (refusal) return refuse(link, change, refusal.code, { host: urlHost(url) });
    const tabs = parseChromeTabList(await ask(link, 'session.tabs', { sessionId }));
    if (tabs.length > MAX_CHROME_TABS_PER_SESSION) {
      return refuse(link, change, 'tab-limit', { limit: MAX_CHROME_TABS_PER_SESSION });
    }
    log(`tab in group; ${describeTab(change)}`);
    addNote(change, `${NEW_TAB} It is tab ${change.tabId}: call read_page with that tabId.`);
  }

  /**
   * Tells the agent about a new tab. After a click that opens one, the page looks unchanged, and
   * the agent would click again.
   */
  function addNote({ sessionId }: TabGroupChange, text: string): void {
    const { notes } = groups.groupOf(sessionId);
    if (notes.length < MAX_NOTES) notes.push(text);
  }

  function handleUngrouped(link: ChromeConnection, change: TabGroupChange): void {
    log(`tab left its group; ${describeTab(change)}`);
    groups.release(link, change.tabId);
  }

  function handleRefused({ sessionId, tabId, code }: TabGroupChange): void {
    if (code === undefined) return;
    const logContext = describeTab({ sessionId, tabId });
    log(`the extension kept a tab moved in from the other driver; ${logContext} code=${code}`);
    groups.refusedTab(sessionId, tabId, code);
  }

  const handlers = new Map<string, typeof handleGrouped | typeof handleUngrouped>([
    ['tabs.grouped', handleGrouped],
    ['tabs.ungrouped', handleUngrouped],
  ]);

  return Object.freeze<TabClaims>({
    watch(link) {
      if (watched.has(link)) return;
      watched.add(link);
      const enqueue = createQueue();
      link.onEvent(({ name, data }) => {
        const change = parseGroupChange(data);
        if (!change) return;
        if (name === 'tabs.refused') handleRefused(change);
        const handle = handlers.get(name);
        if (!handle) return;
        enqueue(async () => handle(link, change)).catch((error: unknown) =>
          log(`handling a tab group change failed; ${describeTab(change)}`, errorClassOf(error)),
        );
      });
    },
  });
}

function ask(
  link: ChromeConnection,
  method: string,
  parameters: Readonly<Record<string, unknown>>,
) {
  return link.request(method, parameters, AbortSignal.timeout(REQUEST_TIMEOUT_MS));
}

function parseGroupChange(data: unknown): TabGroupChange | undefined {
  if (!isRecord(data) || !isCount(data.tabId) || !isSessionId(data.sessionId)) return undefined;
  const { tabId, sessionId, url, code } = data;
  return {
    tabId,
    sessionId,
    url: isText(url) ? url : '',
    code: isText(code) ? code : undefined,
  };
}
