import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import {
  type AgentBlockReason,
  agentNavigationBlock,
  hasCredentials,
  isProtectedUrl,
} from './address-policy.ts';

/** Every guest begins at this address, followed by the id of its lease. */
const DESKTOP_BROWSER_BOOTSTRAP_PREFIX = 'about:blank#';

/** Nothing leaves the page for these. */
const PAGE_LOCAL_SCHEMES = ['about:', 'data:', 'blob:'];

/** The host's name in lower case; empty when the text is no address. */
export function urlHost(text: string): string {
  return URL.parse(text)?.hostname.toLowerCase() ?? '';
}

/** The same for the log. */
export function hostOf(text: string): string {
  return urlHost(text) || '-';
}

export function leaseFromBootstrapUrl(text: string): string | undefined {
  if (!text.startsWith(DESKTOP_BROWSER_BOOTSTRAP_PREFIX)) return undefined;
  return text.slice(DESKTOP_BROWSER_BOOTSTRAP_PREFIX.length) || undefined;
}

/** Where a tab of the person's own may go: to web sites, also on this computer, but not to the app's services. */
export function isAllowedGuestNavigation(text: string, protectedUrls: readonly string[]): boolean {
  const address = URL.parse(text);
  if (address?.protocol !== 'http:' && address?.protocol !== 'https:') return false;
  return !hasCredentials(address) && !isProtectedUrl(address, protectedUrls);
}

/** Why a frame of an agent's tab may not go to the address, if it may not. */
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

/** Of a tab of the person's own. */
export function shouldCancelGuestRequest(text: string, protectedUrls: readonly string[]): boolean {
  const address = URL.parse(text);
  if (!address) return true;
  if (!/^(https?|wss?):$/.test(address.protocol)) {
    return !PAGE_LOCAL_SCHEMES.includes(address.protocol);
  }
  return hasCredentials(address) || isProtectedUrl(address, protectedUrls);
}

export function shouldCancelAgentRequest(text: string, protectedUrls: readonly string[]): boolean {
  const address = URL.parse(text);
  if (!address) return true;
  if (PAGE_LOCAL_SCHEMES.includes(address.protocol)) return false;
  // A WebSocket is judged as the page at its address.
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

/** What the agent is told. */
export function describeAgentBlock(reason: AgentBlockReason): string {
  return `${BRAND_SHORT_NAME} never lets the agent browser open this address: ${REASON_TEXT[reason]}. This rule cannot be changed or trusted away; do not retry other spellings of the address, tell the user instead.`;
}
