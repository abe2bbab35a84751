import { isOneOf, isRecord, isText, parseSome } from '../common/records.ts';
import type { ChromeConnectionInfo } from './connection.ts';
import { chromeWebStoreUrl, isExtensionId } from './link/extensions.ts';
import {
  CHROME_BRIDGE_PROBLEMS,
  CHROME_BRIDGE_STATES,
  CHROME_POLICY_CAUSES,
  type ChromeBridgeStatus,
  type ChromePolicyFinding,
  parseChromeProfileInfo,
} from './link/status.ts';

/** Returns undefined for an invalid status. */
export function parseChromeBridgeStatus(value: unknown): ChromeBridgeStatus | undefined {
  if (!isRecord(value)) return undefined;
  const { state, extensionId, extensionDirectory, problem, hostName } = value;
  const { storeExtensionId, storeUrl } = value;
  const connection = parseConnection(value.connection);
  const designated = parseChromeProfileInfo(value.designated);
  const otherProfiles = parseSome(value.otherProfiles, parseChromeProfileInfo).slice(0, 8);
  const policy = parseSome(value.policy, parseFinding).slice(0, 16);
  // The page opens this address, so it has to be one of the Chrome Web Store.
  const store =
    isExtensionId(storeExtensionId) &&
    storeUrl === chromeWebStoreUrl(storeExtensionId) &&
    storeExtensionId;
  if (
    !isOneOf(CHROME_BRIDGE_STATES, state) ||
    !isText(extensionId) ||
    !isText(extensionDirectory)
  ) {
    return undefined;
  }
  if (state === 'connected' && !connection) return undefined;
  return {
    state,
    ...(connection && { connection }),
    ...(isOneOf(CHROME_BRIDGE_PROBLEMS, problem) && { problem }),
    ...(designated && { designated }),
    ...(otherProfiles.length > 0 && { otherProfiles }),
    ...(policy.length > 0 && { policy }),
    ...(isText(hostName) && hostName.length <= 255 && { hostName }),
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
  if (!isOneOf(CHROME_POLICY_CAUSES, cause) || !isText(policy)) return undefined;
  return /^[A-Za-z]{1,64}$/.test(policy) ? { cause, policy } : undefined;
}
