import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import {
  type AgentBlockReason,
  agentNavigationBlock,
  hasCredentials,
  isProtectedUrl,
} from './address-policy.ts';

/** The first address of every guest, followed by the ID of its lease. */
const DESKTOP_BROWSER_BOOTSTRAP_PREFIX = 'about:blank#';

/** Schemes that cause no network request. */
const PAGE_LOCAL_SCHEMES = ['about:', 'data:', 'blob:'];

/** Returns the host name in lower case, or "" if the text is not an address. */
export function urlHost(text: string): string {
  return URL.parse(text)?.hostname.toLowerCase() ?? '';
}

/** Returns the host name for a log line, or "-" if there is none. */
export function hostOf(text: string): string {
  return urlHost(text) || '-';
}

export function leaseFromBootstrapUrl(text: string): string | undefined {
  if (!text.startsWith(DESKTOP_BROWSER_BOOTSTRAP_PREFIX)) return undefined;
  return text.slice(DESKTOP_BROWSER_BOOTSTRAP_PREFIX.length) || undefined;
}

/**
 * Returns true if one of the user's own tabs may open the address: any website, also on this
 * computer, but none of the app's services.
 */
export function isAllowedGuestNavigation(text: string, protectedUrls: readonly string[]): boolean {
  const address = URL.parse(text);
  if (address?.protocol !== 'http:' && address?.protocol !== 'https:') return false;
  return !hasCredentials(address) && !isProtectedUrl(address, protectedUrls);
}

/**
 * Returns the reason why a frame in an agent's tab must not open the address, or undefined if it
 * may.
 */
export function agentFrameNavigationBlock(
  text: string,
  isMainFrame: boolean,
  protectedUrls: readonly string[],
): AgentBlockReason | undefined {
  const address = URL.parse(text);
  if (!address) return 'invalid-url';
  const isOwnDocument = isMainFrame
    ? text.startsWith(DESKTOP_BROWSER_BOOTSTRAP_PREFIX)
    : PAGE_LOCAL_SCHEMES.includes(address.protocol);
  return isOwnDocument ? undefined : agentNavigationBlock(text, protectedUrls);
}

/** Returns true if a request from one of the user's own tabs must be blocked. */
export function shouldCancelGuestRequest(text: string, protectedUrls: readonly string[]): boolean {
  const address = URL.parse(text);
  if (!address) return true;
  if (!/^(https?|wss?):$/.test(address.protocol)) {
    return !PAGE_LOCAL_SCHEMES.includes(address.protocol);
  }
  return hasCredentials(address) || isProtectedUrl(address, protectedUrls);
}

/** Returns true if a request from an agent's tab must be blocked. */
export function shouldCancelAgentRequest(text: string, protectedUrls: readonly string[]): boolean {
  const address = URL.parse(text);
  if (!address) return true;
  if (PAGE_LOCAL_SCHEMES.includes(address.protocol)) return false;
  // The same rules apply to a WebSocket as to a page at its address.
  const page = address.href.replace(/^ws(?=s?:)/, 'http');
  return agentNavigationBlock(page, protectedUrls) !== undefined;
}

const REASON_TEXT: Readonly<Record<AgentBlockReason, string>> = {
  'invalid-url': 'it is not a valid absolute URL',
  scheme:
    'only http:// and https:// pages can be opened (no file:, chrome:, devtools:, javascript: or other schemes)',
  credentials: 'URLs with a user name or password in them are not allowed',
  loopback: 'it is a loopback address of this computer (localhost, 127.x, ::1 and their spellings)',
  'desk-service': `it is one of ${BRAND_SHORT_NAME}'s own local services`,
};

/** Returns the message for the agent about a blocked address. */
export function describeAgentBlock(reason: AgentBlockReason): string {
  return `${BRAND_SHORT_NAME} never lets the agent browser open this address: ${REASON_TEXT[reason]}. This rule cannot be changed or trusted away; do not retry other spellings of the address, tell the user instead.`;
}
