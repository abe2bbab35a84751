import { statfsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { freeBytesOf } from '../../common/disk-space.ts';
import { describeError } from '../../common/errors.ts';
import {
  browserFailed,
  browserForbidden,
  dataFolderUnusable,
  StartProblem,
} from '../start-problem.ts';
import { deleteCrashReports } from './browser-environment.ts';
import {
  type BrowserProcess,
  type BrowserProcessOptions,
  launchBrowser,
} from './browser-process.ts';
import { prepareFirstWindow } from './first-window.ts';
import { protectKeychainCookies } from './keychain-cookies.ts';
import { endBlockingBrowsers, endOtherBrowsers } from './other-browsers.ts';
import { removeForeignLock } from './profile-lock.ts';

export interface StartBrowserOptions
  extends Omit<BrowserProcessOptions, 'usesX11' | 'environment'> {
  readonly partitionsDirectory: string;
}

/** Timeout for a browser that is just ending to leave the profile. */
const PROFILE_TIMEOUT_MS = 20_000;
const RETRY_DELAY_MS = 200;
/** With less disk space, the browser starts but never opens a window. */
const MINIMUM_DISK_SPACE = 8 * 1024 * 1024;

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
    const environment = prepareProfile(options);
    const attempt = launchBrowser({ ...options, usesX11, environment });
    try {
      return await begin(attempt);
    } catch (error) {
      const errorOutput = attempt.errorOutput();
      const reason = attempt.ended.aborted ? errorOutput : describeError(error);
      const failure = classifyStartFailure({ exitCode: attempt.exitCode(), errorOutput, reason });
      if (failure === 'forbidden') throw new StartProblem(browserForbidden, reason);
      if (failure === 'no-x11' && usesX11 && process.env.WAYLAND_DISPLAY) {
        usesX11 = false;
      } else if (failure === 'profile-in-use' && !cancel.aborted && Date.now() < deadline) {
        await endBlockingBrowsers(profileDirectory, system);
        await sleep(RETRY_DELAY_MS);
      } else {
        throw new StartProblem(browserFailed, reason);
      }
    }
  }
}

export type StartFailure = 'forbidden' | 'no-x11' | 'profile-in-use' | 'failed';

/** Matches the browser's messages if a policy of the user's company forbids what the app needs. */
const FORBIDDEN = /disallowed by the system admin|blocked by policy/;
/** Matches the browser's message on a Wayland desktop that runs no X11 programs. */
const MISSING_X11 = /Missing X server/;
/**
 * Exit codes of a browser that finds another one on its profile, and passes its command line on or
 * fails to.
 */
const PROFILE_IN_USE = [0, 21];

/** Returns why a browser did not start. */
export function classifyStartFailure(attempt: {
  /** Null if the browser still ran or was killed. */
  readonly exitCode: number | null;
  readonly errorOutput: string;
  /** Message of the error that ended the attempt. */
  readonly reason: string;
}): StartFailure {
  const { exitCode, errorOutput, reason } = attempt;
  if (FORBIDDEN.test(errorOutput) || FORBIDDEN.test(reason)) return 'forbidden';
  if (MISSING_X11.test(errorOutput)) return 'no-x11';
  return PROFILE_IN_USE.includes(exitCode ?? -1) ? 'profile-in-use' : 'failed';
}

/** Prepares the profile for a start, and returns the environment for the browser. */
function prepareProfile(options: StartBrowserOptions): NodeJS.ProcessEnv {
  const { profileDirectory } = options;
  try {
    prepareFirstWindow(profileDirectory);
    deleteCrashReports(profileDirectory);
    protectKeychainCookies(options.partitionsDirectory, options.usesKeychain);
    if (freeBytesOf(statfsSync(profileDirectory)) < MINIMUM_DISK_SPACE) {
      throw new Error('The disk is full.');
    }
    return options.system.environment(profileDirectory, options.language);
  } catch (error) {
    throw new StartProblem(dataFolderUnusable(profileDirectory), describeError(error));
  }
}
