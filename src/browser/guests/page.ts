import type { PageChannel } from '../../common/page-channel.ts';
import { isRecord, isText, nonEmptyText } from '../../common/records.ts';
import { DESKTOP_BROWSER_IPC, type GuestOpenRequest, type GuestReservation } from './page-api.ts';

type OpenListener = (url: string) => void;

/** The page global `ravkDesktop.browser`. */
export function createDesktopBrowserBridge(channel: PageChannel) {
  const { acquire, release, openRequested } = DESKTOP_BROWSER_IPC;
  const listeners = new Map<string, Set<OpenListener>>();

  channel.subscribe(openRequested, (value) => {
    const request = parseOpenRequest(value);
    for (const listener of [...(listeners.get(request?.lease ?? '') ?? [])]) {
      try {
        listener(request?.url ?? '');
      } catch (error) {
        console.error('[Orvane AI] browser open-request handler failed', error);
      }
    }
  });

  return Object.freeze({
    async acquire(workspaceKey: string): Promise<GuestReservation> {
      const reservation = parseReservation(await channel.request(acquire, workspaceKey));
      if (reservation) return reservation;
      throw new Error('desktop browser: malformed reservation');
    },
    release: (lease: string) => channel.request(release, lease),
    /** Calls the listener when a page in the lease's tab asks to open an address in a new tab. */
    onOpenRequested(lease: string, listener: OpenListener): () => void {
      const subscribed = listeners.get(lease) ?? new Set();
      listeners.set(lease, subscribed.add(listener));
      return () => {
        subscribed.delete(listener);
        if (subscribed.size === 0 && listeners.get(lease) === subscribed) listeners.delete(lease);
      };
    },
  });
}

function parseReservation(value: unknown): GuestReservation | undefined {
  const { lease, partition } = isRecord(value) ? value : {};
  return isText(lease) && isText(partition) ? { lease, partition } : undefined;
}

function parseOpenRequest(value: unknown): GuestOpenRequest | undefined {
  const { lease, url } = isRecord(value) ? value : {};
  const id = nonEmptyText(lease);
  return id !== undefined && isText(url) ? { lease: id, url } : undefined;
}
