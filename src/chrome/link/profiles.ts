import { errorClassOf } from '../../common/errors.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import type { DesignationStore } from './designation-store.ts';
import {
  type ChromeBridgeSwitchResult,
  type ChromeProfileInfo,
  type ExtensionCopy,
  normalizeChromeProfileName,
} from './status.ts';

/**
 * Decides which Chrome profile may connect: the first that ever did, until the user designates
 * another.
 */
export interface ChromeProfiles {
  readonly designated: ChromeProfileInfo | undefined;
  /** Profiles that were refused, or designated before. The latest is last. */
  readonly others: readonly ChromeProfileInfo[];
  restore(): Promise<void>;
  /** Returns true if the profile is the designated one. */
  admit(profileId: string, copy: ExtensionCopy): boolean;
  /** Returns false if the profile is not among the others. */
  switchTo(profileId: unknown): boolean;
  /** Returns undefined on success, and otherwise the reason why the profile cannot be renamed. */
  rename(profileId: unknown, name: unknown): RenameFailure | undefined;
}

type RenameFailure = Extract<ChromeBridgeSwitchResult, { readonly ok: false }>['code'];

const MAX_OTHER_PROFILES = 4;

export function createChromeProfiles(
  store: DesignationStore,
  log: AgentBrowserLog,
): ChromeProfiles {
  let designated: ChromeProfileInfo | undefined;
  let others: readonly ChromeProfileInfo[] = [];

  function designate(profile: ChromeProfileInfo): void {
    designated = profile;
    store
      .save(profile)
      .catch((error) => log('could not save the designated Chrome profile', errorClassOf(error)));
  }

  function addToOthers(profile: ChromeProfileInfo): void {
    const rest = others.filter(({ profileId }) => profileId !== profile.profileId);
    others = [...rest, profile].slice(-MAX_OTHER_PROFILES);
  }

  return Object.freeze<ChromeProfiles>({
    get designated() {
      return designated;
    },
    get others() {
      return others;
    },
    async restore() {
      try {
        designated = (await store.load()) ?? designated;
      } catch (error) {
        log('could not read the designated Chrome profile', errorClassOf(error));
      }
    },
    admit(profileId, copy) {
      const found = { profileId, firstConnectedAt: Date.now(), copy };
      if (designated && designated.profileId !== profileId) {
        log('refused a Chrome profile that is not the designated one');
        addToOthers(others.find((other) => other.profileId === profileId) ?? found);
        return false;
      }
      if (!designated) log('the first Chrome profile to connect is now the designated one');
      if (!designated?.firstConnectedAt || !designated.copy) designate({ ...found, ...designated });
      return true;
    },
    switchTo(profileId) {
      const chosen = others.find((other) => other.profileId === profileId);
      if (!chosen) return false;
      others = others.filter((other) => other !== chosen);
      if (designated) addToOthers(designated);
      designate(chosen);
      log('the designated Chrome profile was switched');
      return true;
    },
    rename(profileId, wanted) {
      if (!designated || designated.profileId !== profileId) return 'unknown-profile';
      const name = normalizeChromeProfileName(wanted);
      if (name === undefined) return 'invalid-name';
      const { name: _, ...unnamed } = designated;
      designate({ ...unnamed, ...(name && { name }) });
      log('the designated Chrome profile was renamed');
      return undefined;
    },
  });
}
