import type { Bilingual } from '../../../common/language.ts';
import {
  browserFailed,
  browserForbidden,
  browserOutdated,
  browserUnsuitable,
  OLDEST_BROWSER_VERSION,
} from '../../start-problem.ts';
import { CONNECTION_FORBIDDEN } from './browser-process.ts';

/** Why a browser did not start. */
export type StartFailure =
  'forbidden' | 'outdated' | 'unsuitable' | 'no-x11' | 'profile-in-use' | 'failed';

/** Messages for the user. */
export const startFailureTexts: Readonly<Record<StartFailure, Bilingual>> = {
  forbidden: browserForbidden,
  outdated: browserOutdated,
  unsuitable: browserUnsuitable,
  'no-x11': browserFailed,
  'profile-in-use': browserFailed,
  failed: browserFailed,
};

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
  ['outdated', /^The installed version is /],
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

/**
 * Returns the message about a browser that is too old, or undefined if it is not. The product is
 * the browser's name and version, such as "Chrome/156.0.8078.159".
 */
export function outdatedMessage(product: string): string | undefined {
  const version = Number(/\/(\d+)/.exec(product)?.[1] ?? OLDEST_BROWSER_VERSION);
  return version < OLDEST_BROWSER_VERSION ? `The installed version is ${product}.` : undefined;
}
