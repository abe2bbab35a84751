import { once } from 'node:events';
import { existsSync, readFileSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { writeTextAtomic } from '../../../common/atomic-files.ts';
import { freeBytesOf } from '../../../common/disk-space.ts';
import { describeError } from '../../../common/errors.ts';
import { browserMissing, dataFolderUnusable, StartProblem } from '../../start-problem.ts';
import { deleteCrashReports } from './browser-environment.ts';
import {
  type BrowserProcess,
  type BrowserProcessOptions,
  launchBrowser,
} from './browser-process.ts';
import {
  explainStartFailure,
  outdatedMessage,
  type StartFailure,
  startFailureTexts,
} from './explain-start-failure.ts';
import { prepareFirstWindow } from './first-window.ts';
import { protectKeychainCookies } from './keychain-cookies.ts';
import { endBlockingBrowsers, endOtherBrowsers } from './other-browsers.ts';
import { type BrowserKeychain, passwordStoreFor } from './password-store.ts';
import { removeForeignLock } from './profile-lock.ts';

export interface StartBrowserOptions
  extends Omit<BrowserProcessOptions, 'executable' | 'usesX11' | 'environment' | 'passwordStore'> {
  /** Installed browsers, with the preferred one first. */
  readonly executables: readonly string[];
  readonly keychain: BrowserKeychain;
  readonly partitionsDirectory: string;
  /** Called when the user has quit the browser while it started. */
  readonly quit: () => void;
}

/** Timeout for a browser that is just ending to leave the profile. */
const PROFILE_TIMEOUT_MS = 20_000;
const RETRY_DELAY_MS = 200;
/** With less disk space, the browser starts but never opens a window. */
const MINIMUM_DISK_SPACE = 8 * 1024 * 1024;
/** Failures that stay until somebody changes the browser or its policies. */
const LASTING_FAILURES: readonly StartFailure[] = ['forbidden', 'outdated', 'unsuitable'];

/**
 * Starts the first browser that can run the app, runs `begin` with it, and returns the result.
 * Throws a `StartProblem` if there is none.
 */
export async function startBrowser<Result>(
  options: StartBrowserOptions,
  begin: (process: BrowserProcess) => Promise<Result>,
): Promise<Result> {
  const { profileDirectory, log } = options;
  await endOtherBrowsers(profileDirectory, options.system);
  const used = usedBrowser(options);
  const others = options.executables.filter((executable) => executable !== used);
  let problem: StartProblem | undefined;
  for (const executable of used === undefined ? others : [used, ...others]) {
    const attempt = await tryBrowser({ ...options, executable }, begin);
    if ('result' in attempt) {
      recordUse(options, executable);
      return attempt.result;
    }
    const { failure, reason } = attempt;
    log(`[platform] ${executable} did not start (${failure}): ${reason}`);
    problem ??= new StartProblem(startFailureTexts[failure], reason);
    // Another browser cannot decrypt the website logins in the profile, and deletes them.
    if (executable === used && !LASTING_FAILURES.includes(failure)) break;
  }
  throw problem ?? new StartProblem(browserMissing);
}

/** Returns the browser that has used the profile, if it is still installed. */
function usedBrowser({ profileDirectory, executables }: StartBrowserOptions): string | undefined {
  const recorded = readRecord(profileDirectory);
  if (recorded !== undefined) return executables.find((executable) => executable === recorded);
  // Earlier versions of the app always took the first one.
  return existsSync(join(profileDirectory, 'Local State')) ? executables[0] : undefined;
}

function recordUse({ profileDirectory, log }: StartBrowserOptions, executable: string): void {
  if (readRecord(profileDirectory) === executable) return;
  try {
    writeTextAtomic(recordPath(profileDirectory), executable);
  } catch (error) {
    log(`[platform] the choice of the browser was not saved: ${describeError(error)}`);
  }
}

function readRecord(profileDirectory: string): string | undefined {
  try {
    return readFileSync(recordPath(profileDirectory), 'utf8');
  } catch {
    return undefined;
  }
}

function recordPath(profileDirectory: string): string {
  return join(profileDirectory, 'orvane-browser');
}

/**
 * Starts this browser, and runs `begin` with it. Retries while a browser that is just ending still
 * uses the profile.
 */
async function tryBrowser<Result>(
  options: StartBrowserOptions & { readonly executable: string },
  begin: (process: BrowserProcess) => Promise<Result>,
): Promise<
  { readonly result: Result } | { readonly failure: StartFailure; readonly reason: string }
> {
  const { profileDirectory, system } = options;
  const deadline = Date.now() + PROFILE_TIMEOUT_MS;
  let usesX11 = Boolean(process.env.DISPLAY) && !options.headless;
  for (;;) {
    removeForeignLock(profileDirectory);
    options.cancel.throwIfAborted();
    const giveUp = new AbortController();
    const cancel = AbortSignal.any([options.cancel, giveUp.signal]);
    const browser = launchBrowser({ ...options, ...prepareProfile(options), usesX11, cancel });
    try {
      // An old browser may never finish `begin`, so its version is checked at the same time.
      const [result] = await Promise.all([begin(browser), checkVersion(browser)]);
      return { result };
    } catch (error) {
      if (browser.wasQuit()) {
        options.quit();
        throw error;
      }
      const explained = explainStartFailure({
        exitCode: browser.ended.aborted ? browser.exitCode() : 'running',
        errorOutput: browser.errorOutput(),
        error: describeError(error),
      });
      if (!browser.ended.aborted) {
        giveUp.abort();
        await once(browser.ended, 'abort');
      }
      if (explained.failure === 'no-x11' && usesX11 && process.env.WAYLAND_DISPLAY) {
        usesX11 = false;
      } else if (explained.failure === 'profile-in-use' && Date.now() < deadline) {
        await endBlockingBrowsers(profileDirectory, options.executable, system);
        await sleep(RETRY_DELAY_MS);
      } else return explained;
    }
  }
}

/** Throws an error if the browser is too old. */
async function checkVersion({ connection }: BrowserProcess): Promise<void> {
  const { product } = await connection.browser.send('Browser.getVersion');
  const message = outdatedMessage(product);
  if (message !== undefined) throw new Error(message);
}

/** Prepares the profile for a start, and returns what the browser must know about it. */
function prepareProfile(
  options: StartBrowserOptions,
): Pick<BrowserProcessOptions, 'environment' | 'passwordStore'> {
  const { profileDirectory, keychain } = options;
  const hasKeychain = keychain !== 'unavailable';
  try {
    prepareFirstWindow(profileDirectory);
    deleteCrashReports(profileDirectory);
    protectKeychainCookies(options.partitionsDirectory, hasKeychain);
    if (freeBytesOf(statfsSync(profileDirectory)) < MINIMUM_DISK_SPACE) {
      throw new Error('The disk is full.');
    }
    const chosen = keychain === 'default' ? undefined : passwordStoreFor(profileDirectory);
    return {
      environment: options.system.environment(profileDirectory, options.language),
      // Otherwise the browser would ask the user to unlock the keychain, which they have declined.
      passwordStore: hasKeychain ? chosen : 'basic',
    };
  } catch (error) {
    throw new StartProblem(dataFolderUnusable(profileDirectory), describeError(error));
  }
}
