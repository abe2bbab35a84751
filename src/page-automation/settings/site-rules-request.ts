import { AgentBrowserError } from '../agent-browser-error.ts';
import { normalizeSitePattern, siteHostOf } from './site-pattern.ts';
import type { SiteRule } from './site-rule.ts';
import type { LegacyImport, LegacyTrustedSite, SiteRuleStore } from './site-rule-store.ts';

/** Changes of website rules that the harness requests for the user. */
export type AgentSiteRulesRequest =
  | { readonly op: 'trust'; readonly host: string; readonly sessionId: string }
  | { readonly op: 'import-legacy'; readonly sites: readonly LegacyTrustedSite[] };

/** Rejects with an `AgentBrowserError` if the host is not a host name. */
export async function answerSiteRulesRequest(
  store: Pick<SiteRuleStore, 'trust' | 'importLegacyTrust'>,
  request: AgentSiteRulesRequest,
): Promise<LegacyImport | { readonly rule: SiteRule }> {
  if (request.op === 'import-legacy') return store.importLegacyTrust(request.sites);
  const { host, sessionId } = request;
  const pattern = normalizeSitePattern(host);
  if (pattern !== siteHostOf(host) || pattern.startsWith('*.')) {
    throw new AgentBrowserError('bad-request', "host must be the page's host name");
  }
  return { rule: await store.trust(host, sessionId) };
}
