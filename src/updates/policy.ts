import type { UpdateEndpoints } from '../common/environment.ts';
import { readText } from '../common/limit-body.ts';
import { isSecureAddress } from '../common/page-address.ts';
import { isRecord, parseJson } from '../common/records.ts';
import { compareSemver, isPrereleaseVersion, isSemver } from '../common/version.ts';
import type { NetworkFetch, SystemName } from '../platform/index.ts';

/** What the download site's policy offers this app. */
export type UpdateDecision =
  | {
      readonly updateAvailable: true;
      /**
       * Exactly as in the policy, including build metadata, because the feed's address contains it.
       */
      readonly version: string;
      readonly feedUrl: string;
    }
  | {
      readonly updateAvailable: false;
      readonly reason: 'no-entry' | 'paused' | 'not-newer' | 'prerelease';
    };

export const POLICY_TIMEOUT_MS = 5000;
/** A policy has a few lines. */
const MAX_POLICY_LENGTH = 64 * 1024;

const POLICY_KEYS: Readonly<Partial<Record<SystemName, string>>> = { darwin: 'mac', win32: 'win' };

/**
 * Fetches the policy and decides. Rejects if the policy is unavailable, malformed or redirected.
 */
export async function fetchUpdateDecision(options: {
  readonly endpoints: UpdateEndpoints;
  readonly system: SystemName;
  readonly currentVersion: string;
  readonly request: NetworkFetch;
  readonly signal?: AbortSignal;
}): Promise<UpdateDecision> {
  const { endpoints, system, currentVersion, request, signal } = options;
  const platform = POLICY_KEYS[system];
  if (!platform) throw new Error(`No update policy entry for platform ${system}`);
  if (!isSecureAddress(endpoints.policyUrl)) throw new Error('Updates come over HTTPS only');
  const limit = AbortSignal.timeout(POLICY_TIMEOUT_MS);
  const response = await request(endpoints.policyUrl, {
    redirect: 'error',
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`Update policy unavailable (HTTP ${response.status})`);
  }
  const policy = parseJson(await readText(response, MAX_POLICY_LENGTH));
  if (!policy) throw malformed('not JSON');
  return decideUpdate(policy.value, { platform, currentVersion, endpoints });
}

/** Decides whether the policy offers a newer version. Throws if the policy is malformed. */
export function decideUpdate(
  policy: unknown,
  options: {
    /** The policy's key for the running system, such as "mac". */
    readonly platform: string;
    readonly currentVersion: string;
    readonly endpoints: UpdateEndpoints;
  },
): UpdateDecision {
  const { platform, currentVersion, endpoints } = options;
  if (!isRecord(policy)) throw malformed('not an object');
  if (!Object.hasOwn(policy, platform)) return { updateAvailable: false, reason: 'no-entry' };
  const entry = policy[platform];
  if (!isRecord(entry)) throw malformed(`"${platform}" is not an object`);
  const { version, paused } = entry;
  if (typeof paused !== 'boolean') throw malformed(`"${platform}.paused" is not a boolean`);
  // Checked even if the entry is paused, so that a mistake is noticed before the pause ends.
  if (!isSemver(version)) throw malformed(`"${platform}.version" is not semver`);

  if (paused) return { updateAvailable: false, reason: 'paused' };
  if (compareSemver(version, currentVersion) <= 0) {
    return { updateAvailable: false, reason: 'not-newer' };
  }
  if (isPrereleaseVersion(version) && !isPrereleaseVersion(currentVersion)) {
    return { updateAvailable: false, reason: 'prerelease' };
  }
  return { updateAvailable: true, version, feedUrl: endpoints.versionFeedUrl(version) };
}

function malformed(why: string): Error {
  return new Error(`Malformed update policy: ${why}`);
}
