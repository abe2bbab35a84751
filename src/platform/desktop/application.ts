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

/** More than the browser gets: one that hangs is killed within this, and nothing keeps the process. */
const ENDING_LIMIT = 12_000;
/** More than an app in order needs to stop everything. */
const FAILED_QUIT_LIMIT = 20_000;
const REPLACEMENT_PAUSE = 100;

/** The life of the process, from the lock to the last window. */
export function createApplication(options: {
  readonly identity: Identity;
  /** Asked for at the first start, when name, icon and folders are known. */
  readonly browser: () => BrowserHost;
  /** Whether others put a new version in the place of this one. */
  readonly beingReplaced: () => boolean;
  readonly showError: Dialogs['showError'];
  /** Removes the app's notifications from the screen. A click on them would do nothing any more. */
  readonly closeNotifications: () => Promise<void>;
  readonly log: Log;
}): Application & {
  /**
   * As `quit`, for an installer that waits. A start that comes meanwhile does not wait as well: it would
   * run what is just being replaced.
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
  process.on('uncaughtException', endOnError);
  watchForWakeUp(resumed.emit);

  /** Else the old code would go on over the new files. */
  function givesWayToUpdate(): boolean {
    if (!options.beingReplaced()) return false;
    // Who waited there would keep the installer from those files. It starts the app when it is done.
    if (process.platform === 'win32') return true;
    while (options.beingReplaced()) sleepSync(REPLACEMENT_PAUSE);
    relaunch();
    return true;
  }

  async function start(): Promise<void> {
    if (!browser) {
      browser = options.browser();
      browser.onLost(browserLost.emit);
      browser.onProcessLost(processLost.emit);
      browser.onAllWindowsClosed(allWindowsClosed.emit);
    }
    // Takes a moment, in which there is nothing to do but wait for the browser, whose process comes first.
    setImmediate(trustSystemCertificates);
    await browser.start();
  }

  function quit(): void {
    if (!ending) instance.leave();
    requestQuit();
  }

  function requestQuit(): void {
    if (ending) return;
    let held = false;
    quitRequested.emit({
      preventDefault() {
        held = true;
      },
    });
    if (held) return;
    ending = true;
    void Promise.race([endBrowser(), sleep(ENDING_LIMIT)])
      .catch((error) => log(`[platform] the browser did not end well: ${describeError(error)}`))
      .then(() => exit(exitCode));
  }

  async function fail(title: string, text: string): Promise<void> {
    exitCode = 1;
    await showError(title, text);
    quit();
    // What holds the quit back may be what is broken.
    setTimeout(exit, FAILED_QUIT_LIMIT, exitCode).unref();
  }

  /** What nobody caught leaves the app in no state to go on, but it does not vanish without a word. */
  function endOnError(error: unknown): void {
    log(`[platform] nobody caught: ${describeWithStack(error)}`);
    // One more on the way out needs no box of its own.
    if (ending || exitCode !== 0) return;
    void fail(`${identity.name} encountered an error`, describeWithStack(error));
  }

  async function endBrowser(): Promise<void> {
    // Before the browser stops, which displays them on some systems.
    const closing = options.closeNotifications();
    for (const window of browser?.windows() ?? []) window.close();
    await closing;
    await browser?.stop();
  }

  /** The browser, if it still runs, ends with our end of its pipe. */
  function exit(code: number): void {
    void instance.toldOther().then(() => process.exit(code));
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
    setLanguage: identity.setLanguage,
    setGraphicsLevel: identity.setGraphicsLevel,
    path: identity.path,
    requestSingleInstanceLock() {
      const directory = identity.path('userData');
      try {
        if (!instance.request(directory)) return false;
      } catch (error) {
        throw new StartProblem(dataFolderUnusable(directory), describeError(error));
      }
      return !givesWayToUpdate();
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
