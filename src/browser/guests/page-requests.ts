import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { BrowserGuests } from './browser-guests.ts';
import { DESKTOP_BROWSER_IPC } from './page-api.ts';
import { registerWebViewRequests } from './web-views.ts';

/** Handles the requests of the agent's page for the user's own browser tabs. */
export function registerBrowserIpcHandlers({
  requests,
  guests,
}: {
  readonly requests: PageRequestRegistry;
  readonly guests: BrowserGuests;
}): void {
  requests.handle(DESKTOP_BROWSER_IPC.acquire, ([workspaceKey], sender) =>
    guests.acquire(sender, workspaceKey),
  );
  requests.handle(DESKTOP_BROWSER_IPC.release, ([lease], sender) => guests.release(sender, lease));
  registerWebViewRequests(requests, guests);
}
