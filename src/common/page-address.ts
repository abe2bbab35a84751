export const UNPARSEABLE_URL = 'url=[unparseable]';
const SIDEBAR_BROWSER_SOURCE = 'source=sidebar-browser ';
const EXTERNAL_PAGE_SOURCE = 'source=external ';

const DESKTOP_SCHEMES = ['file:', 'about:', 'devtools:', 'chrome:', 'chrome-error:'];
const HARNESS_HOSTS = ['127.0.0.1', 'localhost'];
const LOOPBACK_HOSTS = [...HARNESS_HOSTS, '[::1]'];

/**
 * Describes a page's address for the log. Leaves out the query, because it can contain the launch
 * token. For external pages, only the host is included.
 */
export function describePageUrl(raw: unknown, { guest = false } = {}): string {
  if (typeof raw !== 'string' || raw === '') return '';
  if (!URL.canParse(raw))
    return guest ? `${SIDEBAR_BROWSER_SOURCE}${UNPARSEABLE_URL}` : UNPARSEABLE_URL;
  const address = new URL(raw);
  if (guest) return `${SIDEBAR_BROWSER_SOURCE}${hostOnly(address)}`;
  if (!isDesktopPage(address)) return `${EXTERNAL_PAGE_SOURCE}${hostOnly(address)}`;
  const host = address.host || address.protocol === 'file:' ? `//${address.host}` : '';
  return `url=${address.protocol}${host}${address.pathname}`;
}

function hostOnly(address: URL): string {
  return address.hostname ? `host=${address.hostname}` : `scheme=${address.protocol}`;
}

function isDesktopPage(address: URL): boolean {
  if (DESKTOP_SCHEMES.includes(address.protocol)) return true;
  const web = address.protocol === 'http:' || address.protocol === 'https:';
  return web && LOOPBACK_HOSTS.includes(address.hostname);
}

/** Returns whether the address may be the harness: HTTP on this computer, on any port. */
export function isHarnessUrl(raw: string): boolean {
  const address = URL.parse(raw);
  return address?.protocol === 'http:' && HARNESS_HOSTS.includes(address.hostname);
}

/** Returns whether the address is one of the app's own pages or on this computer. */
export function isTrustedAppUrl(raw: string): boolean {
  return isHarnessUrl(raw) || URL.parse(raw)?.protocol === 'file:';
}

/** Returns whether data sent to this address is encrypted or stays on this computer. */
export function isSecureAddress(raw: string): boolean {
  const address = URL.parse(raw);
  if (address?.protocol === 'https:') return true;
  return address?.protocol === 'http:' && LOOPBACK_HOSTS.includes(address.hostname);
}

/**
 * Checks an address that the app server sent. Only a server on this computer may name another one
 * here: programs on this computer often trust each request that reaches them.
 */
export function isAllowedServerAddress(address: URL, appOrigin: string): boolean {
  return !isThisComputer(address.hostname) || isThisComputer(new URL(appOrigin).hostname);
}

/**
 * Names that browsers, or the default hosts files of operating systems, resolve to this computer.
 */
const OWN_NAMES =
  /^(.+\.)?localhost$|^localhost\.localdomain$|^localhost[46](\.localdomain[46])?$|^ip6-(localhost|loopback)$/;
/**
 * `URL` has normalized the addresses. Connections to "0.0.0.0" reach this computer, too.
 */
const OWN_IPV4 = /^(127(\.\d+){3}|0\.0\.0\.0)$/;
const OWN_IPV6 = /^\[::1?\]$|^\[::(ffff:)?7f[\da-f]{2}:[\da-f]{1,4}\]$|^\[::ffff:0:0\]$/;

/** Returns whether the host name of a URL leads to this computer. */
export function isThisComputer(hostname: string): boolean {
  const name = hostname.replace(/\.$/, '');
  return OWN_NAMES.test(name) || OWN_IPV4.test(name) || OWN_IPV6.test(name);
}

export function isSplashPage(raw: string): boolean {
  return isOwnPage(raw, 'splash');
}

export function isLoginPage(raw: string): boolean {
  return isOwnPage(raw, 'login');
}

export function isWebImportPage(raw: string): boolean {
  return isOwnPage(raw, 'web-import');
}

/** Returns whether the address is the page of the in-window menu on Windows. */
export function isWindowsMenuPage(raw: string): boolean {
  return isOwnPage(raw, 'windows-menu');
}

function isOwnPage(raw: string, name: string): boolean {
  const address = URL.parse(raw);
  return address?.protocol === 'file:' && address.pathname.endsWith(`/${name}.html`);
}

/** Returns whether this is a web address outside this computer. */
export function isExternalWebUrl(raw: string): boolean {
  const address = URL.parse(raw);
  return isWebAddress(address?.href ?? '') && !HARNESS_HOSTS.includes(address?.hostname ?? '');
}

export function isWebAddress(raw: string): boolean {
  return /^https?:\/\//i.test(raw);
}
