import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Guest, GuestOptions, Platform } from '../../platform/index.ts';
import { BrowserGuests } from './browser-guests.ts';
import { BrowserPartitionStore, type PartitionLog } from './partition-store.ts';

/** Creates the guests for the browser tabs beside the conversation. */
export function createSidebarBrowser({
  platform: { application, partition },
  openGuest,
  protectedUrls,
}: {
  readonly platform: Pick<Platform, 'application' | 'partition'>;
  readonly openGuest: (options: GuestOptions) => Promise<Guest>;
  readonly protectedUrls: () => readonly string[];
}): BrowserGuests {
  // Not in the app's log, because the errors can contain names of sites that the user visits.
  const log: PartitionLog = (message, ...error) => console.warn(message, ...error);
  return new BrowserGuests({
    storage: new BrowserPartitionStore(application.path('userData'), log),
    openGuest,
    erase: (name) => partition(name).erase(),
    filterScript: readFileSync(join(application.resourcesDirectory, 'guest-filter.js'), 'utf8'),
    protectedUrls,
    log,
  });
}
