import { setTimeout as sleep } from 'node:timers/promises';
import { describeError, describeWithStack } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal } from '../../common/signal.ts';
import { sleepSync } from '../../common/wait.ts';
import type { BrowserHost } from '../chromium/index.ts';
import type { Application, Cancellable, Dialogs, LostProcess } from '../platform.ts';
import { dataFolderUnusable, StartProblem } from '../start-problem.ts';
import { trustSystemCertificates } from './certificates.ts';
import type { Identity } from './identity.ts';
import { relaunchProcess } from './relaunch.ts';
import { createSingleInstance } from './single-instance.ts';
import { watchForWakeUp } from './wake-up.ts';

/** Timeout for stopping the browser. A browser that hangs is killed earlier. */
const QUIT_TIMEOUT_MS = 12_000;
/** Timeout for a quit after a fatal error. A working app needs less to stop everything. */
const FAILED_QUIT_TIMEOUT_MS = 20_000;
const UPDATE_POLL_INTERVAL_MS = 100;

/** Manages the life of the process, from the lock to the last window. */
export function createApplication(options: {
  readonly identity: Identity;
  /** Returns the browser. Called at the first start, after name, icon and folders were set. */
  readonly browser: () => BrowserHost;
  /** Returns whether an update is currently replacing the app's files. */
  readonly isBeingReplaced: () => boolean;
  readonly showError: Dialogs['showError'];
  /**
   * Removes the app's notifications from the screen, because a click would no longer do anything.
   */
  readonly closeNotifications: () => Promise<void>;
  readonly log: Log;
}): Application & {
  /**
   * Quits like `quit`, but for an installer that waits. A new instance then does not wait for this
   * one, because it would run files that are being replaced.
   */
  quitForUpdate(): void;
} {
  const { identity, showError, log } = options;
  const onListenerError = (error: unknown) =>
    log(`[platform] a listener failed: ${describeError(error)}`);
  const quitRequested = createSignal<[event: Cancellable]>(onListenerError);
  const secondInstance = createSignal<[commandLine: readonly string[]]>(onListenerError);
  const browserLost = createSignal<[]>(onListenerError);
  const processLost = createSignal<[LostProcess]>(onListenerError);
  const allWindowsClosed = createSignal<[]>(onListenerError);
  const resumed = createSignal<[]>(onListenerError);
  const instance = createSingleInstance({
    commandLine: process.argv,
    onSecondInstance: secondInstance.emit,
    log,
  });
  let browser: BrowserHost | undefined;
  let ending = false;
  let exitCode = 0;

  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit);
  process.on('uncaughtException', quitOnUncaughtError);
  watchForWakeUp(resumed.emit);

  /**
   * Waits for a running update. Returns true if there was one, and this process must exit.
   * Otherwise old code would run with new files.
   */
  function waitForUpdate(): boolean {
    if (!options.isBeingReplaced()) return false;
    // Waiting would lock the files for the installer, which starts the app when it is done.
    if (process.platform === 'win32') return true;
    while (options.isBeingReplaced()) sleepSync(UPDATE_POLL_INTERVAL_MS);
    relaunch();
    return true;
  }

  async function start(): Promise<void> {
    if (!browser) {
      browser = options.browser();
      browser.onLost(browserLost.emit);
      browser.onReopened(() => secondInstance.emit([]));
      browser.onProcessLost(processLost.emit);
      browser.onAllWindowsClosed(allWindowsClosed.emit);
    }
    // Takes a moment, so it runs while the browser's process starts.
    setImmediate(trustSystemCertificates);
    await browser.start();
  }

  function quit(): void {
    if (!ending) instance.beginQuit();
    requestQuit();
  }

  function requestQuit(): void {
    if (ending) return;
    let prevented = false;
    quitRequested.emit({
      preventDefault() {
        prevented = true;
      },
    });
    if (prevented) return;
    ending = true;
    void Promise.race([stopBrowser(), sleep(QUIT_TIMEOUT_MS)])
      .catch((error) => log(`[platform] the browser did not stop: ${describeError(error)}`))
      .then(() => exit(exitCode));
  }

  async function fail(title: string, text: string): Promise<void> {
    exitCode = 1;
    await showError(title, text);
    quit();
    // The cause of the failure may also prevent the quit.
    setTimeout(exit, FAILED_QUIT_TIMEOUT_MS, exitCode).unref();
  }

  /** Shows an uncaught error and quits, because the app's state is unknown. */
  function quitOnUncaughtError(error: unknown): void {
    log(`[platform] uncaught error: ${describeWithStack(error)}`);
    // A second error during the quit needs no dialog.
    if (ending || exitCode !== 0) return;
    void fail(`${identity.name} encountered an error`, describeWithStack(error));
  }

  async function stopBrowser(): Promise<void> {
    // Requested before the browser stops, which displays them on some systems.
    const closing = options.closeNotifications();
    for (const window of browser?.windows() ?? []) window.close();
    await closing;
    await browser?.stop();
  }

  /** Ends the process. A running browser exits too, because its pipe closes. */
  function exit(code: number): void {
    void instance.otherNotified().then(() => process.exit(code));
  }

  function relaunch(): void {
    process.off('exit', relaunchProcess);
    process.once('exit', relaunchProcess);
  }

  return Object.freeze({
    packaged: identity.packaged,
    directory: identity.directory,
    resourcesDirectory: identity.resourcesDirectory,
    executablePath: process.execPath,
    get version() {
      return identity.version;
    },
    setName: identity.setName,
    setIcon: identity.setIcon,
    setUserDataDirectory: identity.setUserDataDirectory,
    setLanguage(tag: string) {
      identity.setLanguage(tag);
      browser?.setLanguage(tag);
    },
    setPageOrigin: identity.setPageOrigin,
    setGraphicsLevel: identity.setGraphicsLevel,
    path: identity.path,
    requestSingleInstanceLock() {
      const directory = identity.path('userData');
      try {
        if (!instance.request(directory)) return false;
      } catch (error) {
        throw new StartProblem(dataFolderUnusable(directory), describeError(error));
      }
      return !waitForUpdate();
    },
    onSecondInstance: secondInstance.subscribe,
    start,
    onBrowserLost: browserLost.subscribe,
    onProcessLost: processLost.subscribe,
    async graphicsStatus() {
      if (browser) return browser.graphicsStatus();
      throw new Error('The browser has not started yet.');
    },
    onResume: resumed.subscribe,
    quit,
    quitForUpdate: requestQuit,
    fail,
    exit,
    relaunch,
    onQuitRequested: quitRequested.subscribe,
    onAllWindowsClosed: allWindowsClosed.subscribe,
  });
}
