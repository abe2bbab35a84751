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
  /** The app's own services, which no page of the agent's may reach. */
  readonly protectedUrls: () => readonly string[];
  readonly siteRules: Pick<SiteRuleStore, 'decide'>;
  readonly log: AgentBrowserLog;
}

/** For the log: in which tab of which conversation. */
export interface TabLogContext {
  readonly sessionId: string;
  readonly tabId: number;
}

/** Where the agent may be in the person's Chrome. A blank page is always open to it. */
export interface ChromeAddressPolicy {
  /** Throws for what no setting of the person's can open. */
  assertAddress(place: TabLogContext, address: string): void;
  /** The same before anything is loaded, whatever the address looks like. */
  assertTarget(place: TabLogContext, address: string): void;
  /** Rejects for what the person's rules forbid, too. */
  assertReadable(place: TabLogContext, address: string): Promise<void>;
  /** With what a read of the address would be refused. */
  refusalFor(address: string, place: TabLogContext): Promise<AgentBrowserError | undefined>;
}

export function createChromeAddressPolicy(
  options: ChromeAddressPolicyOptions,
): ChromeAddressPolicy {
  const { protectedUrls, siteRules, log } = options;

  function refuse(place: TabLogContext, address: string, what: string): void {
    const reason = agentNavigationBlock(address, protectedUrls());
    if (!reason) return;
    log(`${what}; ${describeTab(place)} reason=${reason} host=${hostOf(address)}`);
    throw new AgentBrowserError('blocked-url', describeAgentBlock(reason));
  }

  function assertAddress(place: TabLogContext, address: string): void {
    if (!isBlank(address)) refuse(place, address, 'address refused');
  }

  async function assertReadable(place: TabLogContext, address: string): Promise<void> {
    if (isBlank(address)) return;
    assertAddress(place, address);
    const decision = await siteRules.decide(urlHost(address), 'read');
    if (decision.kind !== 'deny') return;
    const { code, rule } = decision;
    log(
      `website rule refused; ${describeTab(place)} code=${code} host=${hostOf(address)} rule=${rule.pattern}`,
    );
    throw new AgentBrowserError(code, describeSiteDenial(decision));
  }

  return Object.freeze<ChromeAddressPolicy>({
    assertAddress,
    assertTarget: (place, address) => refuse(place, address, 'navigation blocked before loading'),
    assertReadable,
    async refusalFor(address, place) {
      try {
        await assertReadable(place, address);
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
