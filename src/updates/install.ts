import { access, constants } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { errorCode } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import type { Unsubscribe } from '../common/signal.ts';
import { withTimeout } from '../common/with-timeout.ts';
import type { DownloadedUpdate, StagedUpdate, SystemName, Updater } from '../platform/index.ts';
import { type InterruptedInstallRecord, writeInterruptedInstall } from './interrupted-install.ts';
import { errorSummary, logSeconds } from './log.ts';
import type { UpdateAttentionCode } from './page-api.ts';
import type { UpdateState } from './update-state.ts';

const UPDATE_STAGE_TIMEOUT_MS = 120_000;
const UPDATE_INSTALL_TIMEOUT_MS = 90_000;
/** Longer than the timeouts of everything that is stopped. */
const PREPARATION_TIMEOUT_MS = 60_000;

export interface UpdateInstallOptions {
  readonly state: UpdateState;
  readonly updater: Updater;
  readonly system: SystemName;
  readonly currentVersion: string;
  /** File that records the attempt for the next start. */
  readonly recordPath: string;
  /** Ends checks and downloads, because they must not modify the files during an installation. */
  readonly endChecks: () => void;
  /** Stops the app's services, so that it can quit quickly. */
  readonly prepare: () => Promise<void>;
  /** Ends the process immediately and starts the app again. */
  readonly relaunch: () => void;
  readonly onQuitRequested: (listener: () => void) => Unsubscribe;
  readonly showRecovery: () => void;
  readonly log: Log;
}

export interface UpdateInstall {
  /** True from the request until the installation was refused or the process has ended. */
  readonly running: boolean;
  /** Installs the downloaded version. The outcome appears in the status. */
  installDownloadedUpdate(): Promise<void>;
}

interface InstallAttempt {
  readonly version: string;
  readonly startedAt: number;
  /** True if the current version is being restarted. */
  recovering: boolean;
  watch: NodeJS.Timeout | undefined;
}

/**
 * Installs the new version or leaves everything as it was. All checks come before the app's
 * services are stopped. After that, any failure restarts the app.
 */
export function createUpdateInstall(options: UpdateInstallOptions): UpdateInstall {
  const { state, updater, system, recordPath, log } = options;
  let installing: InstallAttempt | undefined;

  async function installDownloadedUpdate(): Promise<void> {
    if (installing) return;
    state.returnToKeptReady('「重启更新」 installs it; the later download is given up');
    const update = state.ready;
    if (!update) return;
    const { version } = update.release;
    installing = { version, startedAt: Date.now(), recovering: false, watch: undefined };
    options.endChecks();

    const quit = new AbortController();
    const stopListening = options.onQuitRequested(() => quit.abort(new Error('The app quits')));
    const staged = await prepareInstall(installing, update, quit.signal);
    stopListening();
    // The user has quit the app. The downloaded version stays, and the next start has no failure to
    // report.
    if (quit.signal.aborted) return;
    if (typeof staged === 'string') {
      installing = undefined;
      state.transition({ type: 'error', code: staged }, true);
    } else {
      await replaceApp(installing, staged);
    }
  }

  /**
   * Runs all checks and prepares the installation. Returns the error code if one fails, in which
   * case nothing was stopped.
   */
  async function prepareInstall(
    { version, startedAt }: InstallAttempt,
    update: DownloadedUpdate,
    signal: AbortSignal,
  ): Promise<StagedUpdate | UpdateAttentionCode> {
    const refuse = (code: UpdateAttentionCode, why: string, outcome = 'refused') => {
      log(`install ${outcome}: version=${version} code=${code} ${why}; nothing was stopped`);
      return code;
    };

    const target = await checkInstallTarget(updater.appBundle);
    if (!target.writable) {
      const what = target.item === 'app' ? 'app' : 'the folder holding the app';
      const why = `${what} "${target.name}" is not writable by this user (${target.error})`;
      return refuse('install-not-writable', why);
    }
    log(`install: version=${version} target writable`);

    if (system === 'win32') {
      try {
        if (await updater.installerRunning()) {
          options.showRecovery();
          return refuse('install-busy', 'another installer is running');
        }
      } catch (error) {
        options.showRecovery();
        return refuse('install-failed', `stage=process-check error=${errorSummary(error)}`);
      }
    }

    log(`install: version=${version} staging the installer`);
    let staged: StagedUpdate;
    try {
      const limit = {
        milliseconds: UPDATE_STAGE_TIMEOUT_MS,
        exceeded: () =>
          new Error(`The update was not staged within ${UPDATE_STAGE_TIMEOUT_MS / 1000} s`),
        signal,
      };
      staged = await withTimeout(limit, (ended) => updater.stage(update, ended));
    } catch (error) {
      return refuse('install-failed', `stage=stage error=${errorSummary(error)}`, 'failed');
    }
    const elapsed = logSeconds(Date.now() - startedAt);
    log(`install: version=${version} installer ready after ${elapsed}`);

    if (writeInterruptedInstall(recordPath, { version, code: 'install-failed' })) return staged;
    staged.cancel();
    return refuse('install-failed', 'stage=save-attempt');
  }

  async function replaceApp(attempt: InstallAttempt, staged: StagedUpdate): Promise<void> {
    const { version } = attempt;
    const sinceStart = () => logSeconds(Date.now() - attempt.startedAt);
    const fail = (stage: string, error: unknown) => {
      log(
        `install failed: version=${version} code=install-failed stage=${stage} error=${errorSummary(error)}`,
      );
      recoverFromInstall(attempt, staged, 'install-failed');
    };

    log(`install: version=${version} preparing (stopping Harness, background services)`);
    try {
      const limit = {
        milliseconds: PREPARATION_TIMEOUT_MS,
        exceeded: () => new Error('What runs of the app did not stop in time'),
      };
      await withTimeout(limit, options.prepare);
    } catch (error) {
      fail('prepare', error);
      return;
    }

    const seconds = UPDATE_INSTALL_TIMEOUT_MS / 1000;
    log(
      `install: version=${version} quitting to install; relaunching the current version if still running after ${seconds}s`,
    );
    attempt.watch = setTimeout(() => {
      log(
        `install timed out: version=${version} code=install-timeout the app was still running ${sinceStart()} after the install started`,
      );
      recoverFromInstall(attempt, staged, 'install-timeout');
    }, UPDATE_INSTALL_TIMEOUT_MS);
    const stopListening = options.onQuitRequested(() => {
      stopListening();
      if (attempt.recovering) return;
      log(
        `install: version=${version} the app is quitting for the installer after ${sinceStart()}`,
      );
    });
    try {
      await staged.quitAndInstall();
    } catch (error) {
      fail('quit', error);
    }
  }

  /**
   * Records the reason for the next start and restarts the app. Only the first failure of an
   * attempt counts.
   */
  function recoverFromInstall(
    attempt: InstallAttempt,
    staged: StagedUpdate,
    code: InterruptedInstallRecord['code'],
  ): void {
    if (attempt.recovering) return;
    attempt.recovering = true;
    clearTimeout(attempt.watch);
    staged.cancel();
    const { version } = attempt;
    const saved = writeInterruptedInstall(recordPath, { version, code });
    const unsaved = saved ? '' : '; the reason could not be saved for the next launch';
    log(
      `install: version=${version} relaunching ${options.currentVersion} (code=${code}${unsaved})`,
    );
    options.relaunch();
  }

  return Object.freeze<UpdateInstall>({
    get running() {
      return installing !== undefined;
    },
    installDownloadedUpdate,
  });
}

type InstallTargetCheck =
  | { readonly writable: true }
  | {
      readonly writable: false;
      readonly item: 'app' | 'folder';
      readonly name: string;
      readonly error: string;
    };

/**
 * Returns whether the user may replace the app. The folder of the bundle must be writable too,
 * because the whole bundle is replaced. Other systems leave this to the installer.
 */
export async function checkInstallTarget(bundle: string | undefined): Promise<InstallTargetCheck> {
  if (bundle === undefined) return { writable: true };
  const targets = [
    ['app', bundle],
    ['folder', dirname(bundle)],
  ] as const;
  for (const [item, path] of targets) {
    try {
      await access(path, constants.W_OK);
    } catch (error) {
      const name = basename(bundle);
      return { writable: false, item, name, error: errorCode(error) ?? 'not writable' };
    }
  }
  return { writable: true };
}
