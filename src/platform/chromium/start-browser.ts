import { statfsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { freeBytesOf } from '../../common/disk-space.ts';
import { describeError } from '../../common/errors.ts';
import {
  browserFailed,
  browserForbidden,
  browserOutdated,
  browserUnsuitable,
  dataFolderUnusable,
  StartProblem,
} from '../start-problem.ts';
import { deleteCrashReports } from './browser-environment.ts';
import {
  type BrowserProcess,
  type BrowserProcessOptions,
  CONNECTION_FORBIDDEN,
  launchBrowser,
} from './browser-process.ts';
import { prepareFirstWindow } from './first-window.ts';
import { protectKeychainCookies } from './keychain-cookies.ts';
import { endBlockingBrowsers, endOtherBrowsers } from './other-browsers.ts';
import { type BrowserKeychain, passwordStoreFor } from './password-store.ts';
import { removeForeignLock } from './profile-lock.ts';

export interface StartBrowserOptions
  extends Omit<BrowserProcessOptions, 'usesX11' | 'environment' | 'passwordStore'> {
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
/** Earlier versions lack features that the window needs. */
const OLDEST_VERSION = 150;

/**
 * Starts the browser, runs `begin` with it, and returns the result. Retries while a browser that is
 * just ending still uses the profile. Throws a `StartProblem` if the browser does not start.
 */
export async function startBrowser<Result>(
  options: StartBrowserOptions,
  begin: (process: BrowserProcess) => Promise<Result>,
): Promise<Result> {
  const { profileDirectory, system, cancel } = options;
  await endOtherBrowsers(profileDirectory, system);
  const deadline = Date.now() + PROFILE_TIMEOUT_MS;
  let usesX11 = Boolean(process.env.DISPLAY) && !options.headless;
  for (;;) {
    removeForeignLock(profileDirectory);
    cancel.throwIfAborted();
    const attempt = launchBrowser({ ...options, ...prepareProfile(options), usesX11 });
    try {
      // An old browser may never finish `begin`, so its version is checked at the same time.
      const [result] = await Promise.all([begin(attempt), checkVersion(attempt)]);
      return result;
    } catch (error) {
      if (error instanceof StartProblem) throw error;
      if (attempt.wasQuit()) {
        options.quit();
        throw error;
      }
      const { failure, reason } = explainStartFailure({
        exitCode: attempt.ended.aborted ? attempt.exitCode() : 'running',
        errorOutput: attempt.errorOutput(),
        error: describeError(error),
      });
      if (failure === 'no-x11' && usesX11 && process.env.WAYLAND_DISPLAY) {
        usesX11 = false;
      } else if (failure === 'profile-in-use' && !cancel.aborted && Date.now() < deadline) {
        await endBlockingBrowsers(profileDirectory, system);
        await sleep(RETRY_DELAY_MS);
      } else {
        throw new StartProblem(PROBLEMS[failure], reason);
      }
    }
  }
}

export type StartFailure = 'forbidden' | 'unsuitable' | 'no-x11' | 'profile-in-use' | 'failed';

const PROBLEMS = {
  forbidden: browserForbidden,
  unsuitable: browserUnsuitable,
  'no-x11': browserFailed,
  'profile-in-use': browserFailed,
  failed: browserFailed,
} as const satisfies Record<StartFailure, unknown>;

/**
 * Complete messages of the browser, because parts of them also occur in harmless ones, such as "is
 * blocked by policy" about an extension.
 */
const KNOWN_MESSAGES: readonly (readonly [StartFailure, RegExp])[] = [
  ['forbidden', CONNECTION_FORBIDDEN],
  ['forbidden', /Headless mode is disallowed by the system admin/],
  // Policies for developer tools and for addresses.
  ['forbidden', /Target\.attachToTarget: Not allowed/],
  ['forbidden', /ERR_BLOCKED_BY_ADMINISTRATOR/],
  // The browser says the same whether a policy or the browser itself lacks the feature.
  ['unsuitable', /Isolated Web App Developer Mode is not enabled or blocked by policy/],
  ['unsuitable', /Error during URL loading: kFailedErrorPageLoaded/],
  ['unsuitable', /This browser has no Controlled Frame/],
  // On a Wayland desktop that runs no X11 programs.
  ['no-x11', /Missing X server/],
];
/**
 * Exit code of a browser that finds another one on its profile, and fails to pass its command line
 * on. If that works, the code is 0.
 */
const PROFILE_IN_USE = 21;
const MAX_REASON_LENGTH = 1000;

/** Returns why a browser did not start, and the message that says so. */
export function explainStartFailure(attempt: {
  /** Null if the browser was killed. */
  readonly exitCode: number | null | 'running';
  readonly errorOutput: string;
  /** Message of the error that ended the attempt. */
  readonly error: string;
}): { readonly failure: StartFailure; readonly reason: string } {
  const { exitCode, errorOutput, error } = attempt;
  const lines = `${error}\n${errorOutput}`.split('\n');
  for (const [failure, message] of KNOWN_MESSAGES) {
    const reason = lines.find((line) => message.test(line));
    if (reason !== undefined) return { failure, reason };
  }
  if (exitCode === 'running') return { failure: 'failed', reason: error };
  return {
    failure: exitCode === 0 || exitCode === PROFILE_IN_USE ? 'profile-in-use' : 'failed',
    reason: errorOutput.slice(-MAX_REASON_LENGTH),
  };
}

/** Throws a `StartProblem` if the browser is too old. */
async function checkVersion({ connection }: BrowserProcess): Promise<void> {
  const { product } = await connection.browser.send('Browser.getVersion');
  const version = Number(/\/(\d+)/.exec(product)?.[1] ?? OLDEST_VERSION);
  if (version < OLDEST_VERSION) {
    throw new StartProblem(browserOutdated({ found: version, needed: OLDEST_VERSION }), product);
  }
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
