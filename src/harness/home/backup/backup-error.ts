import type { DiskSpace } from '../../../common/disk-space.ts';
import { describeError, errorCode } from '../../../common/errors.ts';

export type BackupStage = 'inspect' | 'preflight' | 'copy' | 'finalize' | 'mark';
export type BackupFailureKind = 'no-space' | 'permission' | 'io' | 'unverified-backup';

/**
 * Details that help the user to solve the problem. Includes the disk space if there is too little.
 */
export interface BackupFailureFacts extends Partial<DiskSpace> {
  /** Set if there is something at the backup's path that is not a complete backup. */
  readonly backupPath?: string;
  /** File or folder of the home that cannot be read. */
  readonly unreadable?: string;
}

/** The reason why there is no backup. Caught by `ensurePreUpgradeBackup`. */
export class BackupStageError extends Error {
  override readonly name = 'BackupStageError';
  readonly stage: BackupStage;
  readonly kind: BackupFailureKind;
  readonly facts: BackupFailureFacts;

  constructor(
    stage: BackupStage,
    kind: BackupFailureKind,
    message: string,
    facts: BackupFailureFacts = {},
  ) {
    super(message);
    this.stage = stage;
    this.kind = kind;
    this.facts = facts;
  }
}

const KINDS: Readonly<Record<string, BackupFailureKind>> = {
  ENOSPC: 'no-space',
  EDQUOT: 'no-space',
  EACCES: 'permission',
  EPERM: 'permission',
  EROFS: 'permission',
};

/** Assigns an error to this stage, unless an inner step has already assigned it. */
export async function runStage<Value>(
  stage: BackupStage,
  step: () => Promise<Value>,
  describe: (message: string) => string = (message) => message,
): Promise<Value> {
  try {
    return await step();
  } catch (error) {
    throw stageError(stage, error, describe);
  }
}

export function stageError(
  stage: BackupStage,
  error: unknown,
  describe: (message: string) => string,
  facts?: BackupFailureFacts,
): BackupStageError {
  if (error instanceof BackupStageError) return error;
  return new BackupStageError(stage, kindOf(error), describe(describeError(error)), facts);
}

export function kindOf(error: unknown): BackupFailureKind {
  return KINDS[errorCode(error) ?? ''] ?? 'io';
}
