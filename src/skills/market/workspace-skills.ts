import { describeError } from '../../common/errors.ts';
import { exists } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import type { WorkspaceAssistantsRead } from '../assistants/cache-file.ts';
import type { WorkspaceAssistantSkill } from '../assistants/records.ts';
import { installMarketSkill, type SkillInstallServices } from './install.ts';
import type { PlivexManagedSkillStore } from './managed-store.ts';
import type { EnsureSkillsResult, SkillInstallResult, WorkspaceSkillOutcome } from './records.ts';

export interface WorkspaceSkillInstaller {
  /** Installs the missing market skills of a workspace assistant. Never rejects. */
  ensure(assistantId: string): Promise<EnsureSkillsResult>;
}

export interface WorkspaceSkillInstallerOptions extends SkillInstallServices {
  readonly readAssistants: () => Promise<WorkspaceAssistantsRead>;
  readonly store: Pick<PlivexManagedSkillStore, 'install' | 'list'>;
  readonly ownSkillNames: () => Promise<ReadonlySet<string>>;
  readonly onInstalled: (names: readonly string[]) => void;
}

export function createWorkspaceSkillInstaller(
  options: WorkspaceSkillInstallerOptions,
): WorkspaceSkillInstaller {
  const { store, readAssistants, ownSkillNames, onInstalled } = options;
  const log: Log = (line) => options.log(`[workspace-assistants] ${line}`);
  /** Running installations by market id, because two assistants may need the same skill. */
  const running = new Map<string, Promise<SkillInstallResult>>();

  function install(marketId: string): Promise<SkillInstallResult> {
    const current = running.get(marketId);
    if (current) return current;
    const started = installMarketSkill(options, marketId).finally(() => running.delete(marketId));
    running.set(marketId, started);
    return started;
  }

  async function installFor(
    assistantId: string,
    skill: WorkspaceAssistantSkill,
  ): Promise<WorkspaceSkillOutcome> {
    const failed = (reason: string, detail: string): WorkspaceSkillOutcome => {
      log(`skill install failed: assistant=${assistantId} skillId=${skill.marketId} ${detail}`);
      return { ...skill, outcome: 'failed', reason };
    };
    try {
      const result = await install(skill.marketId);
      if (result.kind === 'ok') return { ...skill, outcome: 'installed' };
      const reason = result.kind === 'install-failed' ? result.reason : result.kind;
      return failed(reason, `reason=${reason}`);
    } catch (error) {
      return failed('install-failed', describeError(error));
    }
  }

  return Object.freeze<WorkspaceSkillInstaller>({
    async ensure(assistantId) {
      const read = await readAssistants();
      if (read.kind === 'unreadable') {
        log(
          `skill install skipped: assistant=${assistantId} the cached list is unreadable (${read.message})`,
        );
        return { kind: 'unknown' };
      }
      const assistants = read.kind === 'present' ? read.cache.assistants : [];
      const assistant = assistants.find(({ id }) => id === assistantId);
      if (!assistant) return { kind: 'not-found' };

      /** Folders of the installed skills by market id. */
      let installed: ReadonlyMap<string, string>;
      try {
        const records = await store.list();
        installed = new Map(records.map((record) => [record.skillId, record.managedDirectory]));
      } catch (error) {
        const reason = describeError(error);
        log(`skill install skipped: the managed skill records could not be read: ${reason}`);
        return { kind: 'local-failed' };
      }
      const own = await ownSkillNames().catch((error: unknown) => {
        log(`own skills could not be listed: ${describeError(error)}`);
        return new Set<string>();
      });

      const skills = await Promise.all(
        assistant.skills.map(async (skill): Promise<WorkspaceSkillOutcome> => {
          if (own.has(skill.name)) return { ...skill, outcome: 'local-override' };
          const folder = installed.get(skill.marketId);
          // The user may have deleted the folder but not the record.
          if (folder !== undefined && (await exists(folder).catch(() => true))) {
            return { ...skill, outcome: 'present' };
          }
          return installFor(assistantId, skill);
        }),
      );
      const names = skills.filter(({ outcome }) => outcome === 'installed').map(({ name }) => name);
      if (names.length > 0) onInstalled(names);
      return { kind: 'ok', value: { skills } };
    },
  });
}
