import { errorCode } from '../../common/errors.ts';
import { nonEmptyText } from '../../common/records.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import {
  type AgentBlockReason,
  AgentBrowserError,
  agentNavigationBlock,
  badRequest,
  describeAgentBlock,
  hostOf,
} from '../../page-automation/index.ts';
import { NavigationError } from '../../platform/index.ts';
import { type AgentTab, type AgentTabAction, pageLost } from './agent-tab.ts';
import { takeNotes } from './blocked-actions.ts';

/** Opens an address, unless the app's address rules or the user's website rules forbid it. */
export const navigate: AgentTabAction = async (context, args) => {
  const { host, tab, signal } = context;
  const { sessionId, guest } = tab;
  const url = nonEmptyText(args.url);
  // "shop.test:8080" is a valid URL whose scheme is "shop.test:", but the agent forgot "http://".
  if (url === undefined || !URL.canParse(url) || /^[^/]*:\d/.test(url)) {
    throw badRequest('url must be an absolute http(s) URL');
  }
  const reason = agentNavigationBlock(url, host.protectedUrls());
  if (reason) {
    host.log(
      `navigation blocked before loading; session=${sessionId} reason=${reason} host=${hostOf(url)}`,
    );
    throw blockedUrlError(reason);
  }
  await host.assertSite(tab, url, 'read');
  tab.blocked = undefined;
  tab.refs = new Map();
  if (guest.loading) guest.stop();
  // A page can redirect to a blocked address while it loads, and then may never finish loading.
  const refused = Promise.withResolvers<never>();
  const forget = guest.onRefused(({ resource, reason }) => {
    if (resource === 'main-frame') refused.reject(blockedUrlError(reason as AgentBlockReason));
  });
  try {
    const limit = {
      milliseconds: host.navigationTimeoutMs,
      exceeded: () =>
        new AgentBrowserError(
          'timeout',
          'the page did not finish loading in time; call browser_snapshot to read what has loaded, or try again.',
        ),
      signal,
    };
    await withTimeout(limit, () => Promise.race([guest.load(url), refused.promise]));
  } catch (error) {
    const failure = failureOf(error, tab, signal);
    if (failure) throw failure;
  } finally {
    forget();
  }
  const address = guest.address;
  host.log(`navigated; session=${sessionId} host=${hostOf(address)}`);
  await host.assertSite(tab, address, 'read');
  return { ...host.pageInfo(tab), ...takeNotes(tab) };
};

/** Returns undefined if the load was replaced by another one, or became a download. */
function failureOf(error: unknown, tab: AgentTab, signal: AbortSignal): unknown {
  if (tab.blocked) return blockedUrlError(tab.blocked);
  if (tab.lost) return pageLost();
  if (error instanceof AgentBrowserError || signal.aborted) return error;
  const code = errorCode(error) ?? 'ERR_FAILED';
  if (error instanceof NavigationError && code === 'ERR_ABORTED') return undefined;
  return new AgentBrowserError(
    'navigation-failed',
    `the page could not be loaded (${code}). Check the address, or tell the user if the site is unreachable.`,
  );
}

function blockedUrlError(reason: AgentBlockReason): AgentBrowserError {
  return new AgentBrowserError('blocked-url', describeAgentBlock(reason));
}
