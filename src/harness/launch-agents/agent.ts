import type { QuarantineFolder } from './quarantine-folder.ts';
import { type LaunchAgentRecord, pluginOwnerOf, repairedLaunchAgent } from './record.ts';
import type { LaunchAgentTools } from './tools.ts';

/** What was done to an agent. */
export interface LaunchAgentFinding {
  readonly label: string;
  readonly plistPath: string;
  readonly action: 'repaired' | 'quarantined' | 'disabled';
  /** The package that installed it. */
  readonly owner?: string;
  /** The copy of a repaired file, or where the file lies now. */
  readonly backupPath: string;
  /** How often it was repaired so far. */
  readonly repairs?: number;
}

/** One launch agent of this user: its file, and what macOS runs of it. Each step rejects when it fails. */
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
  /** A file whose service still runs stays, so that somebody can see where that comes from. */
  async function putAway(): Promise<string> {
    await tools.stop(label);
    return recovery.quarantine(plistPath);
  }

  return Object.freeze({
    label,
    plistPath,
    repairs: () => recovery.repairsOf(label),
    async repair(): Promise<LaunchAgentFinding> {
      const backupPath = await recovery.backUp(plistPath);
      // Whether it runs now matters little: from its file it starts at the next login.
      await tools.stop(label).catch(() => undefined);
      await tools.write(plistPath, repairedLaunchAgent(record));
      await tools.start(plistPath).catch(() => undefined);
      const repairs = await recovery.countRepair(label);
      return finding({ action: 'repaired', backupPath, repairs });
    },
    async quarantine(): Promise<LaunchAgentFinding> {
      return finding({ action: 'quarantined', backupPath: await putAway() });
    },
    /** Against whatever goes on installing it. */
    async disable(): Promise<LaunchAgentFinding> {
      const repairs = recovery.repairsOf(label);
      await tools.disable(label);
      return finding({ action: 'disabled', backupPath: await putAway(), repairs });
    },
  });
}
