import { isOneOf, isRecord, isText } from '../common/records.ts';
import type { ChromeConnectionInfo } from './connection.ts';
import { chromeWebStoreUrl } from './link/extensions.ts';
import {
  type ChromeBridgeStatus,
  type ChromePolicyFinding,
  parseChromeProfileInfo,
} from './link/status.ts';
import { listOf, textUpTo } from './read-confirm-state.ts';

const STATES = ['host-missing', 'extension-not-connected', 'connected'] as const;
const PROBLEMS = [
  'channel-unavailable',
  'policy-blocked',
  'not-designated-profile',
  'extension-outdated',
  'unsupported-platform',
] as const;
const POLICY_CAUSES = ['developer-mode', 'extension-blocked', 'native-messaging-blocked'] as const;

/** What a page may show of it; nothing when it makes no sense. */
export function parseChromeBridgeStatus(value: unknown): ChromeBridgeStatus | undefined {
  if (!isRecord(value)) return undefined;
  const { state, extensionId, extensionDirectory, problem, storeExtensionId, storeUrl } = value;
  const connection = parseConnection(value.connection);
  const designated = parseChromeProfileInfo(value.designated);
  const otherProfiles = listOf(value.otherProfiles, 8, parseChromeProfileInfo);
  const policy = listOf(value.policy, 16, parseFinding);
  const hostName = textUpTo(value.hostName, 255);
  // A page opens the address, so it must be the store's own.
  const store =
    isText(storeExtensionId) &&
    /^[a-p]{32}$/.test(storeExtensionId) &&
    storeUrl === chromeWebStoreUrl(storeExtensionId) &&
    storeExtensionId;
  if (!isOneOf(STATES, state) || !isText(extensionId) || !isText(extensionDirectory)) {
    return undefined;
  }
  if (state === 'connected' && !connection) return undefined;
  return {
    state,
    ...(connection && { connection }),
    ...(isOneOf(PROBLEMS, problem) && { problem }),
    ...(designated && { designated }),
    ...(otherProfiles.length > 0 && { otherProfiles }),
    ...(policy.length > 0 && { policy }),
    ...(hostName && { hostName }),
    extensionId,
    ...(store && { storeExtensionId: store, storeUrl: chromeWebStoreUrl(store) }),
    ...(value.bothCopies === true && { bothCopies: true }),
    extensionDirectory,
  };
}

function parseConnection(value: unknown): ChromeConnectionInfo | undefined {
  if (!isRecord(value)) return undefined;
  const { chromeVersion, extensionVersion, profileId, copy } = value;
  if (!isText(chromeVersion) || !isText(extensionVersion) || !isText(profileId)) return undefined;
  return {
    chromeVersion,
    extensionVersion,
    profileId,
    copy: copy === 'store' ? copy : 'offline',
  };
}

function parseFinding(value: unknown): ChromePolicyFinding | undefined {
  const { cause, policy } = isRecord(value) ? value : {};
  if (!isOneOf(POLICY_CAUSES, cause) || !isText(policy)) return undefined;
  return /^[A-Za-z]{1,64}$/.test(policy) ? { cause, policy } : undefined;
}
