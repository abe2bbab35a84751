import type { PageRequestRegistry, RequestSender } from '../../common/page-channel.ts';
import { isFiniteNumber, isOneOf, isRecord } from '../../common/records.ts';
import { throttle } from '../../common/throttle.ts';
import { leaseFromBootstrapUrl } from '../../page-automation/index.ts';
import type { Bounds, Guest, GuestPosition } from '../../platform/index.ts';
import type { BrowserGuests } from './browser-guests.ts';
import { WEB_VIEW_COMMANDS, webViewChanged, webViewRequests } from './page-api.ts';

/** Limits the pushes for a page that changes its title all the time. */
const PUSH_INTERVAL_MS = 100;

/** Lets the page's `<webview>` elements show, position and navigate the guests of its leases. */
export function registerWebViewRequests(
  requests: PageRequestRegistry,
  guests: Pick<BrowserGuests, 'attach' | 'guestIn'>,
): void {
  requests.handle(webViewRequests.attach, async ([source, partition], sender) => {
    const lease = leaseFromBootstrapUrl(String(source)) ?? '';
    const guest = await guests.attach(sender, lease, String(partition));
    pushChanges(guest, lease, sender);
  });
  requests.handle(webViewRequests.place, ([lease, position], sender) =>
    guestOf(sender, lease).place(parsePosition(position)),
  );
  requests.handle(webViewRequests.load, ([lease, address], sender) =>
    guestOf(sender, lease).load(String(address)),
  );
  requests.handle(webViewRequests.step, async ([lease, step], sender) => {
    if (isOneOf(WEB_VIEW_COMMANDS, step)) await guestOf(sender, lease)[step]();
  });

  function guestOf(sender: RequestSender, lease: unknown): Guest {
    const guest = guests.guestIn(sender, String(lease));
    if (guest) return guest;
    throw new Error('desktop browser: the web view has no page');
  }
}

function pushChanges(guest: Guest, lease: string, page: RequestSender): void {
  let crashed = false;
  const pushState = throttle(PUSH_INTERVAL_MS, () => {
    const { address, title, loading } = guest;
    page.push(webViewChanged, lease, { address, title, loading, crashed });
  });
  guest.onChanged(() => {
    crashed &&= !guest.loading;
    pushState();
  });
  guest.onCrashed(() => {
    crashed = true;
    pushState();
  });
}

/** Returns undefined for anything else than a position, which hides the guest. */
function parsePosition(value: unknown): GuestPosition | undefined {
  if (!isRecord(value)) return undefined;
  const bounds = parseBounds(value.bounds);
  const { visibleParts, ignoresClicks } = value;
  if (!bounds || !Array.isArray(visibleParts)) return undefined;
  return {
    bounds,
    visibleParts: visibleParts.map(parseBounds).filter((part) => part !== undefined),
    ignoresClicks: ignoresClicks === true,
  };
}

function parseBounds(value: unknown): Bounds | undefined {
  const { x, y, width, height } = Object(value);
  return [x, y, width, height].every(isFiniteNumber) ? { x, y, width, height } : undefined;
}
