import { isFiniteNumber, isOneOf, isRecord, isText } from '../../common/records.ts';
import type { ChromeConnectionInfo } from '../connection.ts';

export type ExtensionCopy = ChromeConnectionInfo['copy'];

/** One of the user's Chrome profiles. */
export interface ChromeProfileInfo {
  readonly profileId: string;
  /** Time in milliseconds since 1970. */
  readonly firstConnectedAt?: number;
  /** The name that the user has given the profile. */
  readonly name?: string;
  readonly copy?: ExtensionCopy;
}

export const CHROME_POLICY_CAUSES = [
  'developer-mode',
  'extension-blocked',
  'native-messaging-blocked',
] as const;

/** A company policy that blocks the extension. */
export interface ChromePolicyFinding {
  readonly cause: (typeof CHROME_POLICY_CAUSES)[number];
  readonly policy: string;
}

export const CHROME_BRIDGE_PROBLEMS = [
  'channel-unavailable',
  'policy-blocked',
  'extension-outdated',
  'not-designated-profile',
  'unsupported-platform',
] as const;
export type ChromeBridgeProblem = (typeof CHROME_BRIDGE_PROBLEMS)[number];

export const CHROME_BRIDGE_STATES = [
  'host-missing',
  'extension-not-connected',
  'connected',
] as const;

/** The state of the connection to the user's Chrome. Members that do not apply are absent. */
export interface ChromeBridgeStatus {
  readonly state: (typeof CHROME_BRIDGE_STATES)[number];
  readonly connection?: ChromeConnectionInfo;
  readonly extensionId: string;
  readonly storeExtensionId?: string;
  readonly storeUrl?: string;
  readonly bothCopies?: true;
  /** The folder that the user loads in Chrome as an unpacked extension. */
  readonly extensionDirectory: string;
  readonly hostName?: string;
  readonly problem?: ChromeBridgeProblem;
  /** The only profile that may connect. */
  readonly designated?: ChromeProfileInfo;
  readonly otherProfiles?: readonly ChromeProfileInfo[];
  readonly policy?: readonly ChromePolicyFinding[];
}

export type ChromeBridgeInstallResult =
  | { readonly ok: true; readonly status: ChromeBridgeStatus }
  | { readonly ok: false; readonly code: 'unsupported-platform' | 'write-failed' };

export type ChromeBridgeSwitchResult =
  | { readonly ok: true; readonly status: ChromeBridgeStatus }
  | { readonly ok: false; readonly code: 'unknown-profile' | 'invalid-name' };

const PROFILE_ID = /^[A-Za-z\d-]{8,64}$/;
const MAX_NAME_LENGTH = 40;

export function isProfileId(value: unknown): value is string {
  return isText(value) && PROFILE_ID.test(value);
}

export function parseChromeProfileInfo(value: unknown): ChromeProfileInfo | undefined {
  if (!isRecord(value) || !isProfileId(value.profileId)) return undefined;
  const { profileId, firstConnectedAt, copy } = value;
  const name = normalizeChromeProfileName(value.name);
  return {
    profileId,
    ...(isFiniteNumber(firstConnectedAt) && firstConnectedAt > 0 && { firstConnectedAt }),
    ...(name && { name }),
    ...(isOneOf(['offline', 'store'], copy) && { copy }),
  };
}

/**
 * Returns the name without needless spaces. Returns an empty text if the user removes the name, and
 * undefined if the name is invalid.
 */
export function normalizeChromeProfileName(value: unknown): string | undefined {
  if (!isText(value)) return undefined;
  const name = value.replace(/\s+/g, ' ').trim();
  return [...name].length <= MAX_NAME_LENGTH ? name : undefined;
}
