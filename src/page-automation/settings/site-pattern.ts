import { isText } from '../../common/records.ts';

/** With the "*." of a whole domain. */
const MAX_PATTERN_LENGTH = 260;
const IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/;

/**
 * The one spelling of a site: its host as browsers write it, or "*." and a domain for every host below
 * that domain. Nothing for what is neither.
 */
export function normalizeSitePattern(value: unknown): string | undefined {
  if (!isText(value)) return undefined;
  const text = value.trim().toLowerCase();
  if (text.length > MAX_PATTERN_LENGTH) return undefined;
  const wildcard = text.startsWith('*.');
  const host = canonicalHost(wildcard ? text.slice(2) : text);
  if (host === undefined || (wildcard && isIpAddress(host))) return undefined;
  const pattern = wildcard ? `*.${host}` : host;
  // What is stored is read by the same rules, and other scripts grow when they are written out.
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

/** A host name as rules know it: "Shop.test." is "shop.test". */
export function siteHostOf(hostname: string): string {
  return hostname.toLowerCase().replace(/\.$/, '');
}

/** "*.shop.test" is every host below shop.test, and not shop.test itself. */
export function sitePatternMatches(pattern: string, host: string): boolean {
  if (!pattern.startsWith('*.')) return host === pattern;
  const domain = pattern.slice(1);
  return host.length > domain.length && host.endsWith(domain);
}
