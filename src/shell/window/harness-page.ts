import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { describeError, errorCode } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isHarnessUrl } from '../../common/page-address.ts';
import { awakeTimeout } from '../../common/wait.ts';
import {
  NavigationError,
  type Page,
  type Partition,
  type SystemName,
} from '../../platform/index.ts';

/** The strip on top of the window that the system's caption buttons share with the page. */
export const WINDOWS_TITLEBAR_HEIGHT = 36;

const HARNESS_COOKIE_PREFIX = 'ravk-auth-';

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
export async function loadWithinLimit(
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
