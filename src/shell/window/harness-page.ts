import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describeError, errorCode } from '../../common/errors.ts';
import { SIDEBAR_SELECTOR, START_SCREEN_SELECTOR } from '../../common/harness-selectors.ts';
import type { Log } from '../../common/log.ts';
import { isHarnessUrl } from '../../common/page-address.ts';
import { isFiniteNumber } from '../../common/records.ts';
import { awakeTimeout } from '../../common/wait.ts';
import {
  APP_PARTITION,
  NavigationError,
  type Page,
  type Partition,
  type SystemName,
} from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import type { Harness } from '../harness/harness.ts';

/** Height of the strip at the top of the window in which Windows draws the caption buttons. */
export const WINDOWS_TITLEBAR_HEIGHT = 36;

const HARNESS_COOKIE_PREFIX = 'ravk-auth-';
/** Expression for the HTTP status of the response that the page has loaded. */
const RESPONSE_STATUS = `performance.getEntriesByType('navigation')[0]?.responseStatus`;

/**
 * Loads the agent's page. Returns false if a newer draw has replaced this one. Rejects if the load
 * fails, or if the harness responds with an error of its own.
 */
export async function loadHarnessPage(
  core: CoreServices,
  harness: Harness,
  page: Page,
  url: string,
  isStale: () => boolean,
): Promise<boolean> {
  const { presentedSystem } = core.platform;
  const token = harness.snapshot().authToken;
  const address = desktopHarnessUrl(url, presentedSystem, token);
  const marker = join(core.userData, 'http-cache-origin');
  const pages = core.platform.partition(APP_PARTITION);
  await clearStaleLoopbackHttpCache(pages, marker, new URL(url).origin, core.log);
  if (isStale()) return false;
  await clearStaleCookies(core, pages, address, token);
  if (isStale()) return false;
  try {
    await loadWithTimeout(page, address);
    if (isStale()) return false;
    const status = await page.evaluate(RESPONSE_STATUS).catch(() => undefined);
    if (isFiniteNumber(status) && status >= 500) {
      throw new NavigationError('ERR_HTTP_RESPONSE_CODE_FAILURE', address);
    }
  } catch (error) {
    if (isStale() || isAbortedNavigationError(error) || harness.url !== url) return false;
    throw error;
  }
  return !isStale();
}

export function isAbortedNavigationError(error: unknown): boolean {
  return error instanceof NavigationError && error.code === 'ERR_ABORTED';
}

/**
 * Returns the address for the window: the harness's, with its launch token and, on Windows, the
 * parameters for our layout.
 */
export function desktopHarnessUrl(
  url: string,
  platform: SystemName,
  authToken: string | undefined,
): string {
  const address = URL.parse(url);
  if (!address || (platform !== 'win32' && authToken === undefined)) return url;
  if (authToken !== undefined) address.searchParams.set('token', authToken);
  if (platform === 'win32') {
    address.searchParams.set('ravk-desktop-mode', 'advanced');
    address.searchParams.set('ravk-desktop-platform', platform);
    address.searchParams.set('ravk-desktop-titlebar-inset', String(WINDOWS_TITLEBAR_HEIGHT));
  }
  return address.href;
}

/**
 * Returns false if the window already shows a page of the same origin, whatever its path. A new
 * launch token is still used, because the splash page was shown in between.
 */
export function shouldLoadHarnessUrl(currentUrl: string, targetUrl: string): boolean {
  const current = URL.parse(currentUrl);
  const target = URL.parse(targetUrl);
  return !current || !target || current.origin !== target.origin;
}

/**
 * Loads a page. Also rejects if the harness accepts the request but never responds, or the splash
 * page would stay forever.
 */
export async function loadWithTimeout(
  page: Pick<Page, 'address' | 'load' | 'stop'>,
  address: string,
  limitMs = 60_000,
): Promise<void> {
  let hasTimedOut = false;
  const limit = awakeTimeout(limitMs);
  const onTimeout = () => {
    // A page that is visible may still wait for its last image.
    hasTimedOut = shouldLoadHarnessUrl(page.address, address);
    if (hasTimedOut) page.stop();
  };
  limit.addEventListener('abort', onTimeout);
  try {
    await page.load(address);
  } catch (error) {
    throw hasTimedOut ? new NavigationError('ERR_TIMED_OUT', address) : error;
  } finally {
    limit.removeEventListener('abort', onTimeout);
  }
}

/**
 * Clears the HTTP cache if the harness's origin has changed, so that no page of an earlier harness
 * comes from it.
 */
export async function clearStaleLoopbackHttpCache(
  pages: Pick<Partition, 'clearHttpCache'>,
  markerPath: string,
  nextOrigin: string,
  log: Log,
): Promise<'unchanged' | 'cleared' | 'failed'> {
  const failed = (action: string, error: unknown) =>
    log(`[desktop] ${action} failed: ${describeError(error)}`);
  try {
    if (readFileSync(markerPath, 'utf8').trim() === nextOrigin) return 'unchanged';
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') failed('loopback HTTP cache origin state read', error);
  }
  try {
    await pages.clearHttpCache();
  } catch (error) {
    failed('stale loopback HTTP cache cleanup', error);
    return 'failed';
  }
  try {
    mkdirSync(dirname(markerPath), { recursive: true });
    writeFileSync(markerPath, `${nextOrigin}\n`);
  } catch (error) {
    failed('loopback HTTP cache origin state write', error);
  }
  return 'cleared';
}

async function clearStaleCookies(
  core: CoreServices,
  pages: Partition,
  address: string,
  token: string | undefined,
): Promise<void> {
  try {
    const count = await clearStaleHarnessAuthCookies(pages, address, token);
    if (count > 0) core.log(`[desktop] cleared ${count} stale Harness authentication cookie(s)`);
  } catch (error) {
    core.log(`[desktop] stale Harness cookie cleanup failed: ${describeError(error)}`);
  }
}

/**
 * Removes the cookies of earlier launch tokens, because only the current one is valid. Returns how
 * many were removed.
 */
export async function clearStaleHarnessAuthCookies(
  pages: Pick<Partition, 'cookies' | 'removeCookie'>,
  pageUrl: string,
  authToken: string | undefined,
): Promise<number> {
  if (authToken === undefined || !isHarnessUrl(pageUrl)) return 0;
  const root = `${new URL(pageUrl).origin}/`;
  const cookies = await pages.cookies(root);
  const stale = cookies.filter(({ name }) => name.startsWith(HARNESS_COOKIE_PREFIX));
  await Promise.all(stale.map(({ name }) => pages.removeCookie(root, name)));
  return stale.length;
}

const INTERFACE = `document.querySelector('${SIDEBAR_SELECTOR}, ${START_SCREEN_SELECTOR}') !== null`;

/**
 * Returns false if the page has no interface of the agent. A page that does not respond counts as
 * true, because `Recovery` takes care of it.
 */
export function hasAgentInterface(page: Page): Promise<boolean> {
  return page.evaluate(INTERFACE).then(
    (found) => found !== false,
    () => true,
  );
}
