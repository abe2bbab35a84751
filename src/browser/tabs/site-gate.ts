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

/**
 * Returns the access that an action needs. Preparing a write with `describe` needs the access of
 * the write.
 */
export function siteAccessOf(action: string): SiteAccess {
  return isWriteAction(action) || action === 'describe' ? 'write' : 'read';
}

/** Rejects if the user's website rules forbid the access. Without a store, no site has a rule. */
export async function assertSiteAccess(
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

/** Describes the website rule for the agent, as part of the result of `describe`. */
export function siteView(site: AllowedSite) {
  const rule = site.kind === 'allow' ? site.rule : undefined;
  return { decision: site.kind, tier: rule?.tier ?? null, pattern: rule?.pattern ?? null };
}
