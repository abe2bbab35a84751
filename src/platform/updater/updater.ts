import { removeTreeIfPossible } from '../../common/files.ts';
import { readText } from '../../common/limit-body.ts';
import { isSecureAddress } from '../../common/page-address.ts';
import { compareSemver } from '../../common/version.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type {
  DownloadedUpdate,
  NetworkFetch,
  SystemName,
  SystemTool,
  Updater,
} from '../platform.ts';
import { downloadFile, matchesReleaseFile } from './download.ts';
import { FEEDS, parseFeed } from './feed.ts';
import { appBundlePath, stageBundle, stagingFolder, swapBundles } from './macos.ts';
import { deleteSwapRecord, recordSwap } from './swap.ts';
import {
  hasRunningInstaller,
  requireSamePublisher,
  runningWindowsInstallers,
  silentInstaller,
} from './windows.ts';

const MAX_REDIRECTS = 5;

export function createUpdater(options: {
  /** Determines the feed and the way of installing. */
  readonly system: SystemName;
  readonly cacheDirectory: () => string;
  readonly resourcesDirectory: string;
  readonly executablePath: string;
  readonly version: () => string;
  readonly pace: number;
  readonly request: NetworkFetch;
  readonly tools: SystemTools;
  readonly quit: () => void;
}): Updater {
  const { system, executablePath, request, tools, quit } = options;
  const appBundle = system === 'darwin' ? appBundlePath(options.resourcesDirectory) : undefined;

  /**
   * Fetches an address and follows redirects, but only over HTTPS. Otherwise an attacker in the
   * network could change the response.
   */
  async function fetchSecurely(
    address: string,
    signal: AbortSignal,
    redirects = 0,
  ): Promise<Response> {
    if (!isSecureAddress(address)) throw new Error(`Updates come over HTTPS only, not ${address}`);
    const response = await request(address, { signal, redirect: 'manual' });
    const location = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || location === null) return response;
    await response.body?.cancel();
    if (redirects === MAX_REDIRECTS) throw new Error(`${address} redirects without end`);
    return fetchSecurely(new URL(location, address).href, signal, redirects + 1);
  }

  async function requireUnchanged(
    { release, path }: DownloadedUpdate,
    signal: AbortSignal,
  ): Promise<void> {
    if (await matchesReleaseFile(release.file, path, signal)) return;
    throw new Error('The downloaded file has changed since');
  }

  /**
   * Throws unless the version is newer than the running one. A feed can offer an old version under
   * a new number, and its signature would be valid.
   */
  function requireNewer(version: string): void {
    const running = options.version();
    if (compareSemver(version, running) > 0) return;
    throw new Error(`The download holds version ${version}, which is not newer than ${running}`);
  }

  async function checkInstaller(update: DownloadedUpdate, signal: AbortSignal): Promise<void> {
    await requireUnchanged(update, signal);
    const version = await requireSamePublisher(update.path, executablePath, tools, signal);
    if (version) requireNewer(version);
  }

  /** Starts the tool, records it and quits the app. Returns a function that ends the tool. */
  async function quitForInstaller(
    tool: SystemTool,
    { release }: DownloadedUpdate,
  ): Promise<() => void> {
    const { processId, end } = await tools.start(tool);
    recordSwap(options.cacheDirectory(), processId, release.version);
    quit();
    return end;
  }

  return Object.freeze<Updater>({
    get cacheDirectory() {
      return options.cacheDirectory();
    },
    appBundle,
    pace: options.pace,
    async check(feedUrl, signal) {
      const feed = FEEDS[system];
      if (!feed) throw new Error(`There are no updates for ${system}`);
      const response = await fetchSecurely(new URL(feed.file, feedUrl).href, signal);
      const text = await readText(response);
      if (!response.ok) throw new Error(`Update feed unavailable (HTTP ${response.status})`);
      const release = parseFeed(text, feedUrl, { ending: feed.ending, processor: process.arch });
      if (!release) throw new Error('The update feed names nothing that can be installed');
      return release;
    },
    async download(release, { directory, signal, onProgress }) {
      const { file } = release;
      const path = await downloadFile(file, {
        directory,
        request: fetchSecurely,
        signal,
        onProgress,
      });
      return { release, path };
    },
    async installerRunning() {
      return hasRunningInstaller(options.cacheDirectory(), await runningWindowsInstallers(tools));
    },
    async stage(update, signal) {
      if (system === 'win32') {
        await checkInstaller(update, signal);
        const canceled = new AbortController();
        return {
          async quitAndInstall() {
            // Checked again, because the file could be modified while the app was stopping.
            await checkInstaller(update, canceled.signal);
            await quitForInstaller(silentInstaller(update.path), update);
          },
          // A running installer continues, because stopping it would leave a broken app.
          cancel() {
            canceled.abort();
            deleteSwapRecord(options.cacheDirectory());
          },
        };
      }
      if (!appBundle) throw new Error('The app does not run from an application bundle');
      await requireUnchanged(update, signal);
      const staged = await stageBundle(update.path, appBundle, { tools, requireNewer, signal });
      let endSwap = () => {};
      return {
        async quitAndInstall() {
          endSwap = await quitForInstaller(swapBundles(staged, appBundle, process.pid), update);
        },
        cancel() {
          endSwap();
          deleteSwapRecord(options.cacheDirectory());
          void removeTreeIfPossible(staged.folder);
        },
      };
    },
    async removeStaged() {
      if (appBundle) await removeTreeIfPossible(stagingFolder(appBundle));
    },
  });
}
