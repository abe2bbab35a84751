import type { AgentBrowserLog, SiteRuleStore } from '../../page-automation/index.ts';
import {
  AgentBrowserError,
  decideSiteAccess,
  describeSiteDenial,
  isWriteAction,
  type SiteAccess,
  urlHost,
} from '../../page-automation/index.ts';
import type { AgentTab, AllowedSite } from './agent-tab.ts';

/** A write is refused already while it is being prepared. */
export function siteAccessOf(action: string): SiteAccess {
  return isWriteAction(action) || action === 'describe' ? 'write' : 'read';
}

/** Asks the person's rules for websites. Without a store no site has any. */
export async function checkSiteAccess(
  { sessionId }: AgentTab,
  address: string,
  access: SiteAccess,
  siteRules: Pick<SiteRuleStore, 'decide'> | undefined,
  log: AgentBrowserLog,
): Promise<AllowedSite> {
  const host = urlHost(address);
  const decision = siteRules
    ? await siteRules.decide(host, access)
    : decideSiteAccess([], host, access);
  if (decision.kind !== 'deny') return decision;
  const { code, rule } = decision;
  log(
    `website rule refused; session=${sessionId} code=${code} host=${decision.host} rule=${rule.pattern}`,
  );
  throw new AgentBrowserError(code, describeSiteDenial(decision));
}

/** What the agent is told of it when it prepares a write. */
export function siteView(site: AllowedSite) {
  const rule = site.kind === 'allow' ? site.rule : undefined;
  return { decision: site.kind, tier: rule?.tier ?? null, pattern: rule?.pattern ?? null };
}
