import { removeTreeIfPossible } from '../../common/files.ts';
import { readText } from '../../common/limited.ts';
import { isSecureAddress } from '../../common/page-address.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { NetworkFetch, SystemName, Updater } from '../platform.ts';
import { downloadFile, isFile } from './download.ts';
import { FEEDS, parseFeed } from './feed.ts';
import { appBundlePath, stageBundle, swapBundles } from './macos.ts';
import {
  hasRunningInstaller,
  requireSamePublisher,
  runningWindowsInstallers,
  silentInstaller,
} from './windows.ts';

const MOST_REDIRECTS = 5;

export function createUpdater(options: {
  /** Whose feed is read, and whose way of installing is taken. */
  readonly system: SystemName;
  readonly cacheDirectory: () => string;
  readonly resourcesDirectory: string;
  readonly executablePath: string;
  readonly pace: number;
  readonly fetch: NetworkFetch;
  readonly tools: SystemTools;
  readonly quit: () => void;
}): Updater {
  const { system, executablePath, fetch, tools, quit } = options;
  const appBundle = system === 'darwin' ? appBundlePath(options.resourcesDirectory) : undefined;

  /** No address on the way may be one that others could answer for. */
  async function fetchSecurely(
    address: string,
    signal: AbortSignal,
    redirects = 0,
  ): Promise<Response> {
    if (!isSecureAddress(address)) throw new Error(`Updates come over HTTPS only, not ${address}`);
    const response = await fetch(address, { signal, redirect: 'manual' });
    const location = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || location === null) return response;
    await response.body?.cancel();
    if (redirects === MOST_REDIRECTS) throw new Error(`${address} redirects without end`);
    return fetchSecurely(new URL(location, address).href, signal, redirects + 1);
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
      const release = parseFeed(text, feedUrl, feed.ending);
      if (!release) throw new Error('The update feed names nothing that can be installed');
      return release;
    },
    async download(release, { directory, signal, onProgress }) {
      const { file } = release;
      const path = await downloadFile(file, {
        directory,
        fetch: fetchSecurely,
        signal,
        onProgress,
      });
      return { release, path };
    },
    async installerRunning() {
      return hasRunningInstaller(options.cacheDirectory(), await runningWindowsInstallers(tools));
    },
    async stage({ release, path }, signal) {
      if (!(await isFile(release.file, path, signal))) {
        throw new Error('The downloaded file has changed since');
      }
      if (system === 'win32') {
        await requireSamePublisher(path, executablePath, tools, signal);
        return {
          async quitAndInstall() {
            await tools.start(silentInstaller(path));
            quit();
          },
          // It has begun, and to break it off would leave half an app.
          giveUp() {},
        };
      }
      if (!appBundle) throw new Error('The app does not run from an application bundle');
      const staged = await stageBundle(path, appBundle, tools, signal);
      let endSwap = () => {};
      return {
        async quitAndInstall() {
          endSwap = await tools.start(swapBundles(staged, appBundle, process.pid));
          quit();
        },
        giveUp() {
          endSwap();
          void removeTreeIfPossible(staged.folder);
        },
      };
    },
  });
}
