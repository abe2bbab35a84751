import {
  AgentBrowserError,
  type AgentBrowserLog,
  agentNavigationBlock,
  describeAgentBlock,
  describeSiteDenial,
  hostOf,
  type SiteRuleStore,
  urlHost,
} from '../../page-automation/index.ts';

export interface ChromeAddressPolicyOptions {
  /** Returns the addresses of the app's own services, which no page may reach. */
  readonly protectedUrls: () => readonly string[];
  readonly siteRules: Pick<SiteRuleStore, 'decide'>;
  readonly log: AgentBrowserLog;
}

/** Identifies a tab in the log. */
export interface TabLogContext {
  readonly sessionId: string;
  readonly tabId: number;
}

/**
 * Decides which addresses the agent may open in the user's Chrome. Blank pages are always allowed.
 */
export interface ChromeAddressPolicy {
  /** Throws if the app never allows the address, regardless of the user's settings. */
  assertAddress(logContext: TabLogContext, address: string): void;
  /** Like `assertAddress`, but also judges blank addresses. Call before something is loaded. */
  assertTarget(logContext: TabLogContext, address: string): void;
  /** Rejects if the address, or a rule of the user, forbids reading the page. */
  assertReadable(logContext: TabLogContext, address: string): Promise<void>;
  /** Returns the error with which `assertReadable` would reject. */
  refusalFor(address: string, logContext: TabLogContext): Promise<AgentBrowserError | undefined>;
}

export function createChromeAddressPolicy(
  options: ChromeAddressPolicyOptions,
): ChromeAddressPolicy {
  const { protectedUrls, siteRules, log } = options;

  function refuse(logContext: TabLogContext, address: string, what: string): void {
    const reason = agentNavigationBlock(address, protectedUrls());
    if (!reason) return;
    log(`${what}; ${describeTab(logContext)} reason=${reason} host=${hostOf(address)}`);
    throw new AgentBrowserError('blocked-url', describeAgentBlock(reason));
  }

  function assertAddress(logContext: TabLogContext, address: string): void {
    if (!isBlank(address)) refuse(logContext, address, 'address refused');
  }

  async function assertReadable(logContext: TabLogContext, address: string): Promise<void> {
    if (isBlank(address)) return;
    assertAddress(logContext, address);
    const decision = await siteRules.decide(urlHost(address), 'read');
    if (decision.kind !== 'deny') return;
    const { code, rule } = decision;
    log(
      `website rule refused; ${describeTab(logContext)} code=${code} host=${hostOf(address)} rule=${rule.pattern}`,
    );
    throw new AgentBrowserError(code, describeSiteDenial(decision));
  }

  return Object.freeze<ChromeAddressPolicy>({
    assertAddress,
    assertTarget: (logContext, address) =>
      refuse(logContext, address, 'navigation blocked before loading'),
    assertReadable,
    async refusalFor(address, logContext) {
      try {
        await assertReadable(logContext, address);
        return undefined;
      } catch (error) {
        if (error instanceof AgentBrowserError) return error;
        throw error;
      }
    },
  });
}

function isBlank(address: string): boolean {
  return address === '' || address === 'about:blank';
}

export function describeTab({ sessionId, tabId }: TabLogContext): string {
  return `session=${sessionId} tab=${tabId}`;
}
