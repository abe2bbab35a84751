import { errorCode } from '../../common/errors.ts';
import type { FileContent } from '../../common/files.ts';
import { readFailureOf } from '../local/failures.ts';
import type { LibraryFailureReason, UploadChoiceCandidate } from '../records.ts';

/** The step in which a file action failed. */
export type FileStage =
  | 'workspace'
  | 'read-file'
  | 'preserve-copies'
  | 'stage-local-write'
  | 'validate-local-before-publish'
  | 'publish-local'
  | 'verify-local'
  | 'confirm-upload-name'
  | 'file-operation';

/** What the agent is told beside the kind. */
export interface FileErrorDetails {
  readonly stage?: FileStage;
  /** The system's. */
  readonly code?: string;
  readonly reason?: LibraryFailureReason;
  /** Of the local file. */
  readonly path?: string;
  /** Of the cloud file. */
  readonly id?: string;
  readonly existingId?: string;
  readonly candidates?: readonly UploadChoiceCandidate[];
  /** Copies that were made before. */
  readonly originalPath?: string;
  readonly workingPath?: string;
  readonly cloudSaved?: true;
  readonly localOriginalChanged?: false;
  readonly localSaveUnverified?: true;
}

/** Why a file action failed, as the agent is told. It ends there as an answer. */
export class MyFilesFileError extends Error {
  override readonly name = 'MyFilesFileError';
  readonly kind: string;
  readonly details: FileErrorDetails;

  constructor(kind: string, details: FileErrorDetails = {}) {
    super(kind);
    this.kind = kind;
    this.details = details;
  }
}

/** The only ones that the agent learns. */
const FILE_ERROR_CODES: ReadonlySet<string | undefined> = new Set([
  'EACCES',
  'EPERM',
  'EBUSY',
  'ENOSPC',
  'EDQUOT',
  'EROFS',
  'ENOENT',
  'ENOTDIR',
  'EISDIR',
  'ENAMETOOLONG',
  'EINVAL',
  'EIO',
  'EMFILE',
  'ENFILE',
  'EXDEV',
  'ELOOP',
  'ETXTBSY',
  'ABORT_ERR',
]);

/** Of a file that was not read. */
export function readFailure(content: Exclude<FileContent, { readonly kind: 'read' }>) {
  const kind = content.kind === 'too-large' ? 'file-too-large' : 'read-failed';
  const code = content.kind === 'failed' && errorCode(content.error);
  return new MyFilesFileError(kind, {
    reason: readFailureOf(content).reason,
    ...(code && { code }),
  });
}

/** Any error as one for the agent. Of several steps around it, the innermost is named. */
export function myFilesFileFailure(
  error: unknown,
  fallback: string,
  stage: FileStage,
): MyFilesFileError {
  const { kind, details } =
    error instanceof MyFilesFileError ? error : new MyFilesFileError(fallback);
  const { code = errorCode(error), ...rest } = details;
  return new MyFilesFileError(kind, {
    stage,
    ...rest,
    ...(code && FILE_ERROR_CODES.has(code) && { code }),
  });
}

/** Runs one step, whose failure bears its name. */
export async function fileStage<Result>(
  stage: FileStage,
  operation: () => Promise<Result>,
  fallback = 'file-operation-failed',
): Promise<Result> {
  try {
    return await operation();
  } catch (error) {
    throw myFilesFileFailure(error, fallback, stage);
  }
}

/** Runs work whose failure means more to the agent than the work itself can know. */
export async function mapFileError<Result>(
  work: () => Promise<Result>,
  tell: (failure: MyFilesFileError) => MyFilesFileError,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    throw tell(myFilesFileFailure(error, 'file-operation-failed', 'file-operation'));
  }
}

/** What the failure itself says comes first. */
export function addDetails(details: FileErrorDetails) {
  return (failure: MyFilesFileError) =>
    new MyFilesFileError(failure.kind, { ...details, ...failure.details });
}
