import { setDefaultResultOrder } from 'node:dns';
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { basename, join } from 'node:path';
import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import { setAsideUnless } from '../common/set-aside.ts';
import {
  type BrowserHost,
  type BrowserKeychain,
  createBrowserHost,
  windowClass,
} from './chromium/index.ts';
import { createApplication } from './desktop/application.ts';
import { setDockBadge } from './desktop/badge.ts';
import { installedBrowsers } from './desktop/browsers.mjs';
import { createBusNotifications } from './desktop/bus-notifications.ts';
import { createDesktopTools } from './desktop/desktop-tools.ts';
import { createFileDialogs } from './desktop/file-dialogs.ts';
import { createIdentity, systemCaches } from './desktop/identity.ts';
import {
  createFileKeyStore,
  createKeyringKeyStore,
  systemKeyringEntry,
} from './desktop/key-stores.ts';
import { desktopEntryOf, registerLinkScheme } from './desktop/link-scheme.ts';
import { markOrigin } from './desktop/mark-origin.ts';
import { createNetworkFetch } from './desktop/network-fetch.ts';
import { createNotifications } from './desktop/notifications.ts';
import { isOnline } from './desktop/online.ts';
import { getRunInfo } from './desktop/run-info.ts';
import { createSecretStore } from './desktop/secret-store.ts';
import { createSessionBus, sessionBusAddress } from './desktop/session-bus.ts';
import { createSystemProxy } from './desktop/system-proxy.ts';
import { createSystemTools } from './desktop/system-tools.ts';
import { showTray } from './desktop/tray.ts';
import { openInUserBrowser } from './desktop/user-browser.ts';
import { PARTITIONS_FOLDER, type Platform } from './platform.ts';
import { isBeingReplaced } from './updater/swap.ts';
import { createUpdater } from './updater/updater.ts';

export { REGISTRY_TOOL } from './desktop/system-tools.ts';
export * from './platform.ts';

/**
 * Timeout for connecting to each address of a server, for all connections of the process. If the
 * first packet gets lost, the system sends it again after one and three seconds. Node's default of
 * 250 ms gives up before that, and even before some distant servers can respond. A longer timeout
 * would leave no time for a third address, because connecting may take ten seconds in total.
 */
const ADDRESS_TIMEOUT_MS = 4000;

/** Call once when the program loads. Does not access the computer until a member is used. */
export function createPlatform(log: Log = (line) => console.error(line)): Platform {
  setDefaultAutoSelectFamilyAttemptTimeout(ADDRESS_TIMEOUT_MS);
  // Many networks assign IPv6 addresses, but cannot reach other networks with them.
  setDefaultResultOrder('ipv4first');
  const { system: realSystem, directory, resources, settings } = getRunInfo();
  const presentedSystem = settings.presentedSystem ?? realSystem;
  const identity = createIdentity({
    system: realSystem,
    environment: process.env,
    directory,
    installed: resources ?? settings.installed,
    appData: settings.appData,
  });

  let host: BrowserHost | undefined;
  let keychain: BrowserKeychain = 'default';
  /** Created at the first use, because the app's name and folders must be set before. */
  function browser(): BrowserHost {
    if (host) return host;
    const profileDirectory = join(identity.path('userData'), 'browser');
    const partitionsDirectory = join(identity.path('userData'), PARTITIONS_FOLDER);
    for (const path of [profileDirectory, partitionsDirectory]) setAsideUnless('folder', path);
    keychain = chooseKeychain();
    host = createBrowserHost({
      executables: settings.browser === undefined ? installedBrowsers() : [settings.browser],
      profileDirectory,
      partitionsDirectory,
      headless: settings.headless,
      keychain,
      extraArguments: settings.browserArguments,
      realSystem,
      presentedSystem,
      name: identity.name,
      language: identity.language,
      pageOrigin: identity.pageOrigin,
      graphicsLevel: () => identity.graphicsLevel,
      iconPath: identity.icon,
      ownPagesDirectory: identity.resourcesDirectory,
      quit: () => application.quit(),
      openElsewhere(address, program) {
        // Only macOS leads users here who want a file or an empty window of their own browser.
        if (realSystem === 'darwin' || address.startsWith('http')) {
          void openInUserBrowser(program, address, {
            tools,
            showMessage,
            clipboard: () => browser().clipboard,
            language: identity.language,
          }).catch((error) => log(`[platform] a link was lost: ${describeError(error)}`));
        }
      },
      log,
    });
    return host;
  }

  function chooseKeychain(): BrowserKeychain {
    if (realSystem !== 'linux' || settings.secretStore === 'data-directory') return 'default';
    return secretStore.isEncryptionAvailable() ? 'secret-service' : 'unavailable';
  }

  const tools = createDesktopTools({ system: realSystem, standIn: settings.desktopTools });
  const systemTools = createSystemTools(settings.desktopTools);
  const keys =
    settings.secretStore === 'data-directory'
      ? createFileKeyStore(() => join(identity.path('userData'), 'secret-key'))
      : createKeyringKeyStore((suffix) =>
          systemKeyringEntry(identity.name, `${basename(identity.path('userData'))}${suffix}`),
        );

  const secretStore = createSecretStore(keys);

  const request = createNetworkFetch(createSystemProxy(realSystem, process.env));
  const updateCache = () =>
    join(
      settings.appData ?? systemCaches(realSystem, process.env),
      `${basename(identity.path('userData'))}-updater`,
    );
  const application = createApplication({
    identity,
    browser,
    isBeingReplaced: () => isBeingReplaced(updateCache(), identity.version),
    showError: tools.showError,
    closeNotifications: () => notifications.closeAll(),
    log,
  });

  const sessionBus = createSessionBus(() => sessionBusAddress(process.env));
  let desktopEntry: string | undefined;
  const notifications = createNotifications(
    realSystem === 'linux'
      ? createBusNotifications({
          bus: sessionBus,
          name: () => identity.name,
          icon: () => identity.icon,
        })
      : { supported: true, show: (text) => browser().showNotification(text) },
  );

  const showMessage: Platform['dialogs']['showMessage'] = (message, owner) =>
    browser().showMessage(message, owner);

  const platform: Platform = {
    presentedSystem,
    realSystem,
    application,
    get theme() {
      return browser().theme;
    },
    get pageRequests() {
      return browser().pageRequests;
    },
    get clipboard() {
      return browser().clipboard;
    },
    dialogs: {
      showError: tools.showError,
      showMessage,
      ...createFileDialogs({ tools, showMessage, language: () => identity.language }),
    },
    secretStore,
    needsRestartForKeychain: () =>
      keychain === 'unavailable' && secretStore.isEncryptionAvailable(),
    notifications,
    request,
    updater: createUpdater({
      system: presentedSystem,
      cacheDirectory: updateCache,
      resourcesDirectory: identity.resourcesDirectory,
      executablePath: process.execPath,
      version: () => identity.version,
      pace: settings.updatePace,
      request,
      tools: systemTools,
      quit: application.quitForUpdate,
    }),
    runTool: systemTools.run,
    isOnline,
    openExternal: tools.openExternal,
    openPath: tools.openPath,
    revealPath: tools.revealPath,
    trashPath: tools.trashPath,
    markOrigin: (path) => markOrigin(path, { system: realSystem, appName: identity.name }),
    registerLinkScheme(scheme) {
      desktopEntry = desktopEntryOf(scheme);
      return registerLinkScheme({
        system: realSystem,
        scheme,
        windowClass: windowClass(),
        identity,
        tools: systemTools,
      });
    },
    showTray: (options) => showTray(options, { system: realSystem, log }),
    setBadgeCount: (count) =>
      realSystem === 'linux'
        ? setDockBadge(sessionBus, desktopEntry, count)
        : browser().setBadgeCount(count),
    setApplicationMenu: (menus) => browser().setApplicationMenu(menus),
    workAreas: () => browser().workAreas(),
    createWindow: (options) => browser().createWindow(options),
    openHiddenPage: (script) => browser().openHiddenPage(script),
    partition: (name) => browser().partition(name),
  };
  return Object.freeze(platform);
}
