import { describeError, errorCode } from '../../common/errors.ts';

export type BackupStage = 'inspect' | 'preflight' | 'copy' | 'finalize' | 'mark';
export type BackupFailureKind = 'no-space' | 'permission' | 'io' | 'unverified-backup';

export interface DiskSpace {
  readonly requiredBytes: number;
  readonly availableBytes: number;
}

/** Why there is no backup. It never leaves the gate. */
export class BackupStageError extends Error {
  override readonly name = 'BackupStageError';
  readonly stage: BackupStage;
  readonly kind: BackupFailureKind;
  /** When the disk is too small for it. */
  readonly space: DiskSpace | undefined;

  constructor(stage: BackupStage, kind: BackupFailureKind, message: string, space?: DiskSpace) {
    super(message);
    this.stage = stage;
    this.kind = kind;
    this.space = space;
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
export async function during<Value>(
  stage: BackupStage,
  step: () => Promise<Value>,
  describe: (message: string) => string = (message) => message,
): Promise<Value> {
  try {
    return await step();
  } catch (error) {
    if (error instanceof BackupStageError) throw error;
    const kind = KINDS[errorCode(error) ?? ''] ?? 'io';
    throw new BackupStageError(stage, kind, describe(describeError(error)));
  }
}
