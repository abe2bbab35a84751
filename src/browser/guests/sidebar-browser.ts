import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Guest, GuestOptions, Platform } from '../../platform/index.ts';
import { BrowserGuests } from './browser-guests.ts';
import { BrowserPartitionStore, type PartitionLog } from './partition-store.ts';

/** Web pages beside the agent, on the disk and in the browser of this computer. */
export function createSidebarBrowser({
  platform: { application, partition },
  openGuest,
  protectedUrls,
}: {
  readonly platform: Pick<Platform, 'application' | 'partition'>;
  readonly openGuest: (options: GuestOptions) => Promise<Guest>;
  readonly protectedUrls: () => readonly string[];
}): BrowserGuests {
  // What it tells of may name the sites that people visit.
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
