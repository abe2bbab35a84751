import { isText } from '../../common/records.ts';

/** Includes the "*." of a pattern for a domain. */
const MAX_PATTERN_LENGTH = 260;
const IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/;

/**
 * Returns the canonical form of a pattern: a host name as browsers write it, or "*." and a domain
 * for all hosts below that domain. Returns undefined if the pattern is invalid.
 */
export function normalizeSitePattern(value: unknown): string | undefined {
  if (!isText(value)) return undefined;
  const text = value.trim().toLowerCase();
  if (text.length > MAX_PATTERN_LENGTH) return undefined;
  const wildcard = text.startsWith('*.');
  const host = canonicalHost(wildcard ? text.slice(2) : text);
  if (host === undefined || (wildcard && isIpAddress(host))) return undefined;
  const pattern = wildcard ? `*.${host}` : host;
  // Non-Latin names become longer in this form, and the stored pattern must pass the same check.
  return pattern.length > MAX_PATTERN_LENGTH ? undefined : pattern;
}

function canonicalHost(text: string): string | undefined {
  if (text === '' || /[\s/?#@\\*%]/.test(text)) return undefined;
  if (text.includes(':') && !/^\[.*\]$/.test(text)) return undefined;
  const host = URL.parse(`http://${text}/`)?.hostname;
  if (host === undefined || host.startsWith('.') || host.includes('..')) return undefined;
  return siteHostOf(host);
}

function isIpAddress(host: string): boolean {
  return host.startsWith('[') || IPV4.test(host);
}

/** Normalizes a host name for rules, for example "Shop.test." to "shop.test". */
export function siteHostOf(hostname: string): string {
  return hostname.toLowerCase().replace(/\.$/, '');
}

/** The pattern "*.shop.test" matches all hosts below shop.test, but not shop.test itself. */
export function sitePatternMatches(pattern: string, host: string): boolean {
  if (!pattern.startsWith('*.')) return host === pattern;
  const domain = pattern.slice(1);
  return host.length > domain.length && host.endsWith(domain);
}
