export const UNPARSEABLE_URL = 'url=[unparseable]';
const SIDEBAR_BROWSER_SOURCE = 'source=sidebar-browser ';
const EXTERNAL_PAGE_SOURCE = 'source=external ';

const DESKTOP_SCHEMES = ['file:', 'about:', 'devtools:', 'chrome:', 'chrome-error:'];
const HARNESS_HOSTS = ['127.0.0.1', 'localhost'];
const LOOPBACK_HOSTS = [...HARNESS_HOSTS, '[::1]'];

/**
 * One line that may stand in a log: never a query (the launch token is there), and of a page that
 * is not ours only its host.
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

/** The harness serves its pages unencrypted on this machine, on any port. */
export function isHarnessUrl(raw: string): boolean {
  const address = URL.parse(raw);
  return address?.protocol === 'http:' && HARNESS_HOSTS.includes(address.hostname);
}

/** A page of the app's own, or of a server on this machine. */
export function isTrustedAppUrl(raw: string): boolean {
  return isHarnessUrl(raw) || URL.parse(raw)?.protocol === 'file:';
}

/** Nobody on the way there can read what is sent, or change what comes back. */
export function isSecureAddress(raw: string): boolean {
  const address = URL.parse(raw);
  if (address?.protocol === 'https:') return true;
  return address?.protocol === 'http:' && LOOPBACK_HOSTS.includes(address.hostname);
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

/** The in-window menu's. */
export function isWindowsMenuPage(raw: string): boolean {
  return isOwnPage(raw, 'windows-menu');
}

function isOwnPage(raw: string, name: string): boolean {
  const address = URL.parse(raw);
  return address?.protocol === 'file:' && address.pathname.endsWith(`/${name}.html`);
}

/** Of the web, and not of this machine. */
export function isExternalWebUrl(raw: string): boolean {
  const address = URL.parse(raw);
  return isWebAddress(address?.href ?? '') && !HARNESS_HOSTS.includes(address?.hostname ?? '');
}

export function isWebAddress(raw: string): boolean {
  return /^https?:\/\//i.test(raw);
}
