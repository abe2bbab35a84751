import type { QuarantineFolder } from './quarantine-folder.ts';
import { type LaunchAgentRecord, pluginOwnerOf, repairedLaunchAgent } from './record.ts';
import type { LaunchAgentTools } from './tools.ts';

/** What was done to a launch agent. */
export interface LaunchAgentFinding {
  readonly label: string;
  readonly plistPath: string;
  readonly action: 'repaired' | 'quarantined' | 'disabled';
  /** The package that installed it. */
  readonly owner?: string;
  /** The copy of a repaired file, or the new path of a removed one. */
  readonly backupPath: string;
  /** Number of repairs so far. */
  readonly repairs?: number;
}

/** A launch agent of this user. All operations reject if they fail. */
export type LaunchAgent = ReturnType<typeof createLaunchAgent>;

export function createLaunchAgent(
  {
    label,
    plistPath,
    record,
  }: {
    readonly label: string;
    readonly plistPath: string;
    readonly record: LaunchAgentRecord;
  },
  tools: LaunchAgentTools,
  recovery: QuarantineFolder,
) {
  const owner = pluginOwnerOf(record);
  const finding = (found: Pick<LaunchAgentFinding, 'action' | 'backupPath' | 'repairs'>) => ({
    label,
    plistPath,
    ...(owner !== undefined && { owner }),
    ...found,
  });
  /**
   * Stops the service and moves its file away. If it cannot be stopped, the file stays, because it
   * shows where the service comes from.
   */
  async function moveToQuarantine(): Promise<string> {
    await tools.stop(label);
    return recovery.quarantine(plistPath);
  }

  return Object.freeze({
    label,
    plistPath,
    repairs: () => recovery.repairsOf(label),
    async repair(): Promise<LaunchAgentFinding> {
      const backupPath = await recovery.backUp(plistPath);
      // This may fail: macOS loads the repaired file at the next login anyway.
      await tools.stop(label).catch(() => undefined);
      await tools.write(plistPath, repairedLaunchAgent(record));
      await tools.start(plistPath).catch(() => undefined);
      const repairs = await recovery.countRepair(label);
      return finding({ action: 'repaired', backupPath, repairs });
    },
    async quarantine(): Promise<LaunchAgentFinding> {
      return finding({ action: 'quarantined', backupPath: await moveToQuarantine() });
    },
    /** Prevents later starts as well, even if something installs the agent again. */
    async disable(): Promise<LaunchAgentFinding> {
      const repairs = recovery.repairsOf(label);
      await tools.disable(label);
      return finding({ action: 'disabled', backupPath: await moveToQuarantine(), repairs });
    },
  });
}
