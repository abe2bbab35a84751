import type { UpdateEndpoints } from '../common/environment.ts';
import { describeError, errorCode } from '../common/errors.ts';
import { compareSemver } from '../common/version.ts';
import { withTimeout } from '../common/with-timeout.ts';
import type { NetworkFetch, UpdateRelease } from '../platform/index.ts';
import {
  clearPendingUpdateFiles,
  selectMacUpdateCache,
  selectWindowsUpdateCache,
} from './caches.ts';
import { DownloadMonitor } from './download-monitor.ts';
import { createUpdateInstall, type UpdateInstallOptions } from './install.ts';
import { forgetInterruptedInstall, readInterruptedInstall } from './interrupted-install.ts';
import { errorSummary, shortUrl } from './log.ts';
import type { UpdateErrorCode, UpdateStatus, UpdateUnsupportedCode } from './page-api.ts';
import { fetchUpdateDecision, type UpdateDecision } from './policy.ts';
import { isInstallFailureCode, updateNeedsAttention } from './status.ts';
import { createUpdateState } from './update-state.ts';

const FEED_TIMEOUT_MS = 30_000;
const DOWNLOAD_SILENCE_MS = 3 * 60_000;

export interface UpdateManagerOptions extends Omit<UpdateInstallOptions, 'state' | 'endChecks'> {
  /** Addresses of the updates, or the reason why this build does not support them. */
  readonly source: UpdateEndpoints | UpdateUnsupportedCode;
  readonly request: NetworkFetch;
  /** Sends the status to every window and returns their number. */
  readonly publish: (status: UpdateStatus) => number;
}

/** Finds, downloads and installs new versions. Failures of background checks are not shown. */
export interface UpdateManager {
  /** Returns the status that pages show. */
  status(): UpdateStatus;
  /** Time when the last check started, in milliseconds. 0 before the first one. */
  readonly lastCheckedAt: number;
  /** Checks for updates. Resolves when the check ends; a download continues in the background. */
  checkForUpdates(manual?: boolean): Promise<UpdateStatus>;
  /** Installs the downloaded version. The outcome appears in the status. */
  installDownloadedUpdate(): Promise<void>;
  dismissDownloadedUpdate(version: string): UpdateStatus;
  /** Shows a failure if the previous run has started an installation that did not happen. */
  restoreInterruptedInstall(): void;
}

export function createUpdateManager(options: UpdateManagerOptions): UpdateManager {
  const { source, system, currentVersion, updater, recordPath, showRecovery, log } = options;
  let lastCheckedAt = 0;
  /** Cancels the current check and the download that follows it. */
  let currentCheck: AbortController | undefined;
  let downloadMonitor: DownloadMonitor | undefined;
  /** True if a failure was shown when the current check started. */
  let afterFailure = false;

  const state = createUpdateState({
    currentVersion,
    publish(status) {
      const windows = options.publish(status);
      downloadMonitor?.statusPushed(windows);
    },
    onReturn: cancelCheck,
    log,
  });
  const install = createUpdateInstall({ ...options, state, endChecks: cancelCheck });

  function cancelCheck(): void {
    const ended = currentCheck;
    currentCheck = undefined;
    downloadMonitor = undefined;
    ended?.abort();
  }

  async function checkForUpdates(manual = false): Promise<UpdateStatus> {
    if (typeof source === 'string') {
      state.transition({ type: 'unsupported', code: source }, manual);
      return state.shownStatus();
    }
    if (install.running) return state.shownStatus();
    if (currentCheck) {
      if (manual) state.watch();
      return state.shownStatus();
    }
    const { status } = state;
    const downloaded = state.ready?.release.version;
    if (manual && downloaded !== undefined) return state.shownStatus();
    if (status.phase === 'error') {
      const { code } = status;
      if (!manual && updateNeedsAttention(status)) {
        log(`check skipped: the install failure notice (code=${code}) stands until a manual check`);
        return state.shownStatus();
      }
      if (manual && isInstallFailureCode(code)) forgetInterruptedInstall(recordPath);
    }

    afterFailure = status.phase === 'error';
    if (downloaded === undefined) state.transition({ type: 'check', manual });
    const known = downloaded === undefined ? '' : ` downloaded=${downloaded}`;
    log(`check started: current=${currentVersion} manual=${manual}${known}`);
    lastCheckedAt = Date.now();
    const current = new AbortController();
    currentCheck = current;
    const release = await findUpdate(source, downloaded, current.signal);
    if (release) void downloadOfferedUpdate(release, current.signal);
    else if (currentCheck === current) cancelCheck();
    return state.shownStatus();
  }

  /** Returns the release to download, or undefined. Never rejects. */
  async function findUpdate(
    endpoints: UpdateEndpoints,
    downloaded: string | undefined,
    signal: AbortSignal,
  ): Promise<UpdateRelease | undefined> {
    const { request } = options;
    try {
      const decision = await fetchUpdateDecision({
        endpoints,
        system,
        currentVersion,
        request,
        signal,
      });
      signal.throwIfAborted();
      if (downloaded !== undefined && !(await needsOtherVersion(downloaded, decision)))
        return undefined;
      if (!decision.updateAvailable) {
        log(`check result: no update offered (${decision.reason})`);
        state.transition({ type: 'not-available' });
        return undefined;
      }
      const release = await readFeed(decision, signal);
      signal.throwIfAborted();
      const { version, file } = release;
      log(
        `check result: update offered version=${version} size=${file.size} B file=${shortUrl(file.address)}`,
      );
      state.transition({ type: 'available', version });
      return release;
    } catch (error) {
      if (signal.aborted) return undefined;
      log(`check result: failed code=check-failed error=${errorSummary(error)}`);
      if (state.status.phase === 'downloaded') {
        log(`check: the downloaded version ${downloaded} stands`);
      } else {
        failQuietlyUnlessManual('check-failed');
      }
      return undefined;
    }
  }

  /**
   * Compares the decision with the version that was already downloaded. Returns whether a different
   * version must be fetched.
   */
  async function needsOtherVersion(downloaded: string, decision: UpdateDecision): Promise<boolean> {
    const offered = decision.updateAvailable ? decision.version : undefined;
    if (offered === downloaded) {
      log(`check result: the downloaded version ${downloaded} is still offered`);
      return false;
    }
    if (offered !== undefined && compareSemver(offered, downloaded) > 0) {
      state.holdReady();
      log(`check: version ${downloaded} stays ready while ${offered} is checked and downloaded`);
    } else {
      const why = decision.updateAvailable ? `now ${offered}` : decision.reason;
      log(
        `check result: the downloaded version ${downloaded} is no longer offered (${why}); dropping it`,
      );
      state.transition({ type: 'reset' });
      await clearPendingFiles(downloaded);
      if (offered === undefined) return false;
    }
    state.transition({ type: 'check', manual: false });
    return true;
  }

  async function clearPendingFiles(version: string): Promise<void> {
    try {
      await clearPendingUpdateFiles(updater.cacheDirectory, version);
      log('withdrawn: pending update files deleted');
    } catch (error) {
      log(`withdrawn: unable to delete the pending update files: ${errorSummary(error)}`);
    }
  }

  async function readFeed(
    { version, feedUrl }: Extract<UpdateDecision, { readonly updateAvailable: true }>,
    signal: AbortSignal,
  ): Promise<UpdateRelease> {
    log(`check: download site selected version=${version} feed=${shortUrl(feedUrl)}`);
    const exceeded = () =>
      new Error(`The update feed did not answer within ${FEED_TIMEOUT_MS / 1000} s`);
    const release = await withTimeout(
      { milliseconds: FEED_TIMEOUT_MS, exceeded, signal },
      (limit) => updater.check(feedUrl, limit),
    );
    if (release.version === version) return release;
    throw new Error(
      `Update archive ${release.version} does not match the selected version ${version}`,
    );
  }

  async function downloadOfferedUpdate(release: UpdateRelease, signal: AbortSignal): Promise<void> {
    const { version, file } = release;
    const total = file.size;
    const current = new DownloadMonitor({
      version,
      total,
      source: shortUrl(file.address),
      log,
      onStall: () => state.transition({ type: 'stalled' }),
    });
    downloadMonitor = current;
    state.transition({ type: 'progress', percent: 0, total });
    try {
      const directory = await selectCache(version);
      const silence = {
        milliseconds: DOWNLOAD_SILENCE_MS,
        exceeded: () => new Error(`Nothing has come for ${DOWNLOAD_SILENCE_MS / 60_000} minutes`),
        signal,
      };
      const update = await withTimeout(silence, (limit, restartTimeout) =>
        updater.download(release, {
          directory,
          signal: limit,
          onProgress(report) {
            if (limit.aborted) return;
            restartTimeout();
            current.progress(report);
            state.transition({ type: 'progress', ...report, total });
          },
        }),
      );
      signal.throwIfAborted();
      current.finish({ kind: 'downloaded' });
      cancelCheck();
      state.downloaded(update);
    } catch (error) {
      const locked = system === 'win32' && isUpdateFileLocked(error);
      const code = locked ? 'update-file-locked' : 'download-failed';
      current.finish({ kind: 'failed', code, error: errorSummary(error) });
      if (signal.aborted) return;
      cancelCheck();
      if (state.isReadyHeld) {
        state.transition({ type: 'error', code });
      } else if (locked) {
        state.transition({ type: 'error', code }, true);
        showRecovery();
      } else {
        failQuietlyUnlessManual(code);
      }
    }
  }

  function selectCache(version: string): Promise<string> {
    const { cacheDirectory } = updater;
    if (system === 'win32') return selectWindowsUpdateCache(cacheDirectory, version);
    const kept = state.ready ? [state.ready.release.version] : [];
    return selectMacUpdateCache(cacheDirectory, version, kept);
  }

  /** Shows the failure only if the user is waiting for the outcome. */
  function failQuietlyUnlessManual(code: UpdateErrorCode): void {
    if (state.status.manual && !state.isReadyHeld) {
      state.transition({ type: 'error', code });
      return;
    }
    const kind = code === 'check-failed' ? 'check' : 'download';
    log(`background ${kind} failed; nothing shown, the next scheduled check tries again`);
    // A user who still sees the earlier failure would read "idle" as "up to date".
    state.transition(afterFailure ? { type: 'error', code } : { type: 'reset' });
  }

  return Object.freeze<UpdateManager>({
    status: state.shownStatus,
    get lastCheckedAt() {
      return lastCheckedAt;
    },
    checkForUpdates,
    installDownloadedUpdate: install.installDownloadedUpdate,
    dismissDownloadedUpdate(version) {
      state.dismiss(version);
      return state.shownStatus();
    },
    restoreInterruptedInstall() {
      const record = readInterruptedInstall(recordPath);
      if (!record) return;
      const { version, code } = record;
      if (compareSemver(currentVersion, version) >= 0) {
        forgetInterruptedInstall(recordPath);
        log(`install confirmed: target=${version} current=${currentVersion}`);
        return;
      }
      log(
        `install: the previous launch did not install version=${version} (code=${code}); still on ${currentVersion}`,
      );
      state.transition({ type: 'error', code }, true);
      showRecovery();
    },
  });
}

/** Returns whether another program, such as a virus scanner, keeps the file open on Windows. */
function isUpdateFileLocked(error: unknown): boolean {
  const pattern = /\b(?:EPERM|EBUSY|EACCES)\b/;
  return pattern.test(errorCode(error) ?? '') || pattern.test(describeError(error));
}
