import { OUTER_ORIGIN } from './outer-server.ts';
import type { ProtocolSession } from './protocol.ts';

/**
 * An address that comes back this often in this time is in a loop: the system opens it in this
 * browser again and again. Its window then stays open.
 */
const LOOP_COUNT = 4;
const LOOP_MS = 10_000;

/**
 * Closes each window and tab that appears in the app's browser without the app, and reports its
 * address. macOS takes this browser for the user's own: a click on its icon, or a link in another
 * program, opens a window here, without the user's logins. Returns a function that recognizes such
 * a tab by its target ID.
 */
export function closeForeignWindows(
  browser: ProtocolSession,
  {
    isLaunching,
    onForeignWindow,
  }: {
    /** Returns true while the app opens a window of its own. */
    readonly isLaunching: () => boolean;
    readonly onForeignWindow: (address: string) => void;
  },
): (targetId: string) => boolean {
  const foreign = new Set<string>();
  let closed: readonly { readonly url: string; readonly at: number }[] = [];
  browser.on('Target.targetCreated', ({ targetInfo: { targetId, type, url } }) => {
    // The app's other pages, popups and developer tools have another type when they are created.
    if (type !== 'page' || (url.startsWith(OUTER_ORIGIN) && isLaunching())) return;
    const now = performance.now();
    closed = [...closed.filter(({ at }) => now - at < LOOP_MS), { url, at: now }];
    if (closed.filter((window) => window.url === url).length >= LOOP_COUNT) return;
    foreign.add(targetId);
    browser.tell('Target.closeTarget', { targetId });
    onForeignWindow(url);
  });
  browser.on('Target.targetDestroyed', ({ targetId }) => void foreign.delete(targetId));
  return (targetId) => foreign.has(targetId);
}
