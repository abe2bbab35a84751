import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describeError, errorCode } from '../../common/errors.ts';
import { SIDEBAR_SELECTOR, START_SCREEN_SELECTOR } from '../../common/harness-selectors.ts';
import type { Log } from '../../common/log.ts';
import { isHarnessUrl } from '../../common/page-address.ts';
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

/** The strip on top of the window that the system's caption buttons share with the page. */
export const WINDOWS_TITLEBAR_HEIGHT = 36;

const HARNESS_COOKIE_PREFIX = 'ravk-auth-';

/** Answers whether the page stands, and nothing newer has taken its place. */
export async function loadHarnessPage(
  core: CoreServices,
  harness: Harness,
  page: Page,
  url: string,
  overtaken: () => boolean,
): Promise<boolean> {
  const { presentedSystem } = core.platform;
  const token = harness.snapshot().authToken;
  const address = desktopHarnessUrl(url, presentedSystem, token);
  const marker = join(core.userData, 'http-cache-origin');
  const pages = core.platform.partition(APP_PARTITION);
  await clearStaleLoopbackHttpCache(pages, marker, new URL(url).origin, core.log);
  if (overtaken()) return false;
  await clearStaleCookies(core, pages, address, token);
  if (overtaken()) return false;
  try {
    await loadWithTimeout(page, address);
  } catch (error) {
    if (overtaken() || isAbortedNavigationError(error) || harness.url !== url) return false;
    throw error;
  }
  return !overtaken();
}

export function isAbortedNavigationError(error: unknown): boolean {
  return error instanceof NavigationError && error.code === 'ERR_ABORTED';
}

/** The address that the window loads: the harness's own, with its launch token and our layout. */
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
 * A window that shows a page of the same origin is left as it is, whatever its path. A new launch
 * token takes effect all the same, because the splash was drawn in between.
 */
export function shouldLoadHarnessUrl(currentUrl: string, targetUrl: string): boolean {
  const current = URL.parse(currentUrl);
  const target = URL.parse(targetUrl);
  return !current || !target || current.origin !== target.origin;
}

/** Rejects also when the harness takes the request and never answers: the splash would stay for ever. */
export async function loadWithTimeout(
  page: Pick<Page, 'address' | 'load' | 'stop'>,
  address: string,
  limitMs = 60_000,
): Promise<void> {
  let silent = false;
  const limit = awakeTimeout(limitMs);
  const giveUp = () => {
    // A page that stands already may go on waiting for its last picture.
    silent = shouldLoadHarnessUrl(page.address, address);
    if (silent) page.stop();
  };
  limit.addEventListener('abort', giveUp);
  try {
    await page.load(address);
  } catch (error) {
    throw silent ? new NavigationError('ERR_TIMED_OUT', address) : error;
  } finally {
    limit.removeEventListener('abort', giveUp);
  }
}

/** Pages of an earlier harness on another port must not be answered from the page's cache. */
export async function clearStaleLoopbackHttpCache(
  pages: Pick<Partition, 'clearHttpCache'>,
  markerPath: string,
  nextOrigin: string,
  log: Log,
): Promise<'unchanged' | 'cleared' | 'failed'> {
  const failed = (what: string, error: unknown) =>
    log(`[desktop] ${what} failed: ${describeError(error)}`);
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

/** Only the current launch token counts, so what an earlier one left goes. Answers how many went. */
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

/** A page that does not answer is left to those who watch over it. */
export function hasAgentInterface(page: Page): Promise<boolean> {
  return page.evaluate(INTERFACE).then(
    (found) => found !== false,
    () => true,
  );
}
