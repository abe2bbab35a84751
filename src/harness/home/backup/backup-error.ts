import type { DiskSpace } from '../../../common/disk-space.ts';
import { describeError, errorCode } from '../../../common/errors.ts';

export type BackupStage = 'inspect' | 'preflight' | 'copy' | 'finalize' | 'mark';
export type BackupFailureKind = 'no-space' | 'permission' | 'io' | 'unverified-backup';

/** What a person has to know to mend it; of the disk's room when there is too little. */
export interface BackupFailureFacts extends Partial<DiskSpace> {
  /** What stands in the backup's place and is none. */
  readonly backupPath?: string;
  /** The file or folder of the home that nobody can read. */
  readonly unreadable?: string;
}

/** Why there is no backup. It never leaves the gate. */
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

/** Whatever fails in the step belongs to this stage, unless a step within has said better. */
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
