import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { directoryContentHash } from '../archives/skill-folder.ts';
import type { PlivexManagedSkillStore } from '../market/managed-store.ts';
import type { ManagedSkillRecord } from '../market/records.ts';
import { listOwnSkills, skillNameOf } from './own-skills.ts';
import { type OwnSkillPackage, readSkillPackage } from './skill-package.ts';

/** Where a skill of an assistant comes from. */
export type SkillSource =
  | { readonly kind: 'own'; readonly directory: string; readonly package: OwnSkillPackage }
  | {
      readonly kind: 'market';
      readonly marketId: string;
      readonly directory: string;
      /** Hash of the version that was installed. */
      readonly contentHash: string;
      /** Hash of the files that are in the folder now. Null if they cannot be read. */
      readonly localContentHash: string | null;
    }
  | { readonly kind: 'builtin' }
  | { readonly kind: 'missing' };

/** Finds the skills of an assistant by their names. */
export interface SkillSources {
  /** Rejects if the installed skills cannot be read. */
  resolve(
    names: readonly string[],
    builtinNames?: readonly string[],
  ): Promise<ReadonlyMap<string, SkillSource>>;
}

export function createSkillSources({
  ownRoot,
  store,
  log,
}: {
  readonly ownRoot: string;
  readonly store: Pick<PlivexManagedSkillStore, 'list'>;
  readonly log: Log;
}): SkillSources {
  async function listMarketSkills(): Promise<ReadonlyMap<string, ManagedSkillRecord>> {
    const skills = new Map<string, ManagedSkillRecord>();
    const records = await store.list().catch((error: unknown) => {
      log(`the managed skill records could not be read (${describeError(error)})`);
      throw error;
    });
    for (const record of records) {
      const name = await skillNameOf(record.managedDirectory, true);
      if (name !== undefined && !skills.has(name)) skills.set(name, record);
    }
    return skills;
  }

  async function readOwn(name: string, directory: string): Promise<SkillSource> {
    const unreadable = (error: unknown): OwnSkillPackage => {
      log(`own skill ${name} could not be read (${describeError(error)})`);
      return { kind: 'invalid', reason: 'package-unreadable' };
    };
    const read = await readSkillPackage(directory).catch(unreadable);
    return { kind: 'own', directory, package: read };
  }

  async function readInstalled(name: string, record: ManagedSkillRecord): Promise<SkillSource> {
    const { skillId: marketId, managedDirectory: directory, contentHash } = record;
    const localContentHash = await directoryContentHash(directory).catch((error: unknown) => {
      const reason = describeError(error);
      log(`installed skill ${name} could not be fingerprinted (${reason}); no 本机改过 check`);
      return null;
    });
    return { kind: 'market', marketId, directory, contentHash, localContentHash };
  }

  return Object.freeze<SkillSources>({
    async resolve(names, builtinNames = []) {
      const sources = new Map<string, SkillSource>();
      if (names.length === 0) return sources;
      const [own, market] = await Promise.all([
        listOwnSkills(ownRoot, { log, strict: true }),
        listMarketSkills(),
      ]);
      for (const name of names) {
        const directory = own.get(name);
        const record = market.get(name);
        if (directory !== undefined) sources.set(name, await readOwn(name, directory));
        else if (record) sources.set(name, await readInstalled(name, record));
        else sources.set(name, { kind: builtinNames.includes(name) ? 'builtin' : 'missing' });
      }
      return sources;
    },
  });
}
