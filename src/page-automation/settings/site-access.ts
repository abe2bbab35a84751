import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { siteHostOf, sitePatternMatches } from './site-pattern.ts';
import type { SiteRule } from './site-rule.ts';

export type SiteAccess = 'read' | 'write';

export type SiteDecision =
  | { readonly kind: 'allow'; readonly host: string; readonly rule?: SiteRule }
  /** No rule says whether the agent may act there, so the user must be asked. */
  | { readonly kind: 'ask'; readonly host: string }
  | SiteDenial;

export interface SiteDenial {
  readonly kind: 'deny';
  readonly host: string;
  readonly rule: SiteRule;
  readonly code: 'site-blocked' | 'site-read-only';
  /** Present if the rule is stored in the Chrome extension instead of this app. */
  readonly place?: 'chrome-extension';
}

export function decideSiteAccess(
  rules: readonly SiteRule[],
  hostname: string,
  access: SiteAccess,
): SiteDecision {
  const host = siteHostOf(hostname);
  const rule = siteRuleFor(rules, host);
  if (!rule) return { kind: access === 'read' ? 'allow' : 'ask', host };
  if (rule.tier === 'block') return { kind: 'deny', host, rule, code: 'site-blocked' };
  if (rule.tier === 'read' && access === 'write') {
    return { kind: 'deny', host, rule, code: 'site-read-only' };
  }
  return { kind: 'allow', host, rule };
}

/** Returns the rule for exactly this host, or the rule of the narrowest domain that contains it. */
export function siteRuleFor(rules: readonly SiteRule[], host: string): SiteRule | undefined {
  const matching = rules.filter(({ pattern }) => sitePatternMatches(pattern, host));
  const own = matching.find(({ pattern }) => pattern === host);
  return own ?? matching.sort((a, b) => b.pattern.length - a.pattern.length)[0];
}

/**
 * Returns the message for the agent: what is refused, that this is final, and what the user can do.
 */
export function describeSiteDenial({ host, rule, code, place }: SiteDenial): string {
  const by = rule.pattern === host ? 'a website rule' : `the website rule ${rule.pattern}`;
  const where =
    place === 'chrome-extension'
      ? `the ${BRAND_SHORT_NAME} Chrome extension's settings (${BRAND_SHORT_NAME} 扩展的设置（权限）)`
      : `${BRAND_SHORT_NAME}'s browser settings (浏览器操作 → 内置浏览器的网站权限)`;
  return code === 'site-blocked'
    ? `the user's settings block the agent browser from ${host} (${by}: 禁止), so nothing was done there. This is final: do not retry, do not try other addresses of the same site. Tell the user the site is blocked in ${where} and continue without it.`
    : `${host} is read-only for the agent browser (${by}: 只读): you may read it, but clicking, typing, selecting, pressing keys and uploading are refused, and nothing was done. Do not retry the action. Tell the user what you wanted to do so they can do it themselves, or change the site to 可操作 in ${where}.`;
}
