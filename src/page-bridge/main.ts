import { productNameFromArgv, WINDOWS_TITLEBAR_ARGUMENT } from '../common/brand.ts';
import { isHarnessUrl } from '../common/page-address.ts';
import type { PageBridgeHost } from '../platform/platform.ts';
import { createAboutDialog } from './about.ts';
import { reportBootFailure } from './boot-failure.ts';
import { createPageGlobals } from './globals.ts';
import { syncNativeTheme } from './native-theme.ts';
import { createPageChannel } from './page-channel.ts';
import { setupDesktopStoragePersistence } from './page-storage.ts';
import { createUpdateDisplay } from './updates/update-display.ts';
import { installWebViews } from './web-view/element.ts';
import { mountWindowsTitlebarLayout } from './windows-titlebar.ts';

/** Provided by the platform, which runs this script as a function before the page's own scripts. */
declare const host: PageBridgeHost;

const productName = productNameFromArgv(host.arguments);
const channel = createPageChannel(host);
setupDesktopStoragePersistence(host.initialData, channel);
const updateDisplay = createUpdateDisplay(channel, productName);
const about = createAboutDialog(channel, {
  productName,
  checkForUpdates: () => updateDisplay.route.open({ check: true }),
});
const bootFailure = reportBootFailure(channel);
if (isHarnessUrl(host.address)) installWebViews(channel);
const globals = createPageGlobals(host, channel, updateDisplay);
for (const [name, value] of Object.entries(globals)) {
  Object.defineProperty(globalThis, name, { value, enumerable: true });
}
// Reads the language, because every page may have to show an update. If the request is refused, the
// default stays.
void globals.__RAVK_LOCALE__.read().catch(() => {});
addEventListener('DOMContentLoaded', initializeUi, { once: true });

function initializeUi(): void {
  syncNativeTheme(document, channel);
  if (host.arguments.includes(WINDOWS_TITLEBAR_ARGUMENT)) {
    mountWindowsTitlebarLayout(document, channel);
  }
  updateDisplay.mount();
  about.mountAbout();
  bootFailure.watchDocument();
}
