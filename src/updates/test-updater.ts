import type {
  DownloadedUpdate,
  DownloadReport,
  StagedUpdate,
  UpdateRelease,
  Updater,
} from '../platform/index.ts';

/** An updater for tests that does what the test tells it. */
export interface ScriptedUpdater {
  readonly updater: Updater;
  /** All downloads in the order in which they started. */
  readonly downloads: readonly ScriptedDownload[];
  /** Versions for which the app was told to quit. */
  readonly installs: readonly string[];
  /** Number of canceled installations. */
  givenUp: number;
  /** Replaces single operations. */
  replace(operations: Partial<Updater>): void;
}

export interface ScriptedDownload {
  readonly version: string;
  readonly directory: string;
  readonly signal: AbortSignal;
  progress(report: DownloadReport): void;
  succeed(): void;
  fail(error: Error): void;
}

/** Returns the release of a feed whose address contains the version. */
export function releaseOf(feedUrl: string): UpdateRelease {
  const version = /\/v([^/]+)\/$/.exec(feedUrl)?.[1] ?? '';
  return { version, file: { address: `${feedUrl}app.zip`, size: 1000, sha512: '' } };
}

export function createScriptedUpdater(cacheDirectory: string): ScriptedUpdater {
  const downloads: ScriptedDownload[] = [];
  const installs: string[] = [];
  let replaced: Partial<Updater> = {};

  const scripted: ScriptedUpdater = {
    downloads,
    installs,
    givenUp: 0,
    replace(operations) {
      replaced = { ...replaced, ...operations };
    },
    updater: {
      cacheDirectory,
      get appBundle() {
        return replaced.appBundle;
      },
      pace: 1,
      async check(feedUrl, signal) {
        return replaced.check?.(feedUrl, signal) ?? releaseOf(feedUrl);
      },
      download: (release, { directory, signal, onProgress }) =>
        new Promise<DownloadedUpdate>((resolve, reject) => {
          downloads.push({
            version: release.version,
            directory,
            signal,
            progress: onProgress,
            succeed: () => resolve({ release, path: `${directory}/app.zip` }),
            fail: reject,
          });
        }),
      installerRunning: async () => replaced.installerRunning?.() ?? false,
      async stage(update, signal): Promise<StagedUpdate> {
        if (replaced.stage) return replaced.stage(update, signal);
        return {
          quitAndInstall: async () => void installs.push(update.release.version),
          cancel() {
            scripted.givenUp += 1;
          },
        };
      },
      async removeStaged() {},
    },
  };
  return scripted;
}
