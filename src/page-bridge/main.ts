import type { PageBridgeHost } from '../platform/platform.ts';
import { createPageGlobals } from './globals.ts';
import { createPageChannel } from './page-channel.ts';
import { setupDesktopStoragePersistence } from './page-storage.ts';

/** Given by the platform: this script runs as the body of a function, before those of the page. */
declare const host: PageBridgeHost;

const channel = createPageChannel(host);
setupDesktopStoragePersistence(host.initialData, channel);
for (const [name, value] of Object.entries(createPageGlobals(host, channel))) {
  Object.defineProperty(globalThis, name, { value, enumerable: true });
}
