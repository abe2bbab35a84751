import { errorCode } from '../../common/errors.ts';
import type { FileContent } from '../../common/files.ts';
import { readFailureOf } from '../local/failure-reason.ts';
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

/** Details of a failure for the agent. */
export interface FileErrorDetails {
  readonly stage?: FileStage;
  /** Error code of the operating system. */
  readonly code?: string;
  readonly reason?: LibraryFailureReason;
  /** Path of the local file. */
  readonly path?: string;
  /** Id of the cloud file. */
  readonly id?: string;
  readonly existingId?: string;
  readonly candidates?: readonly UploadChoiceCandidate[];
  /** Copies in the workspace that were created before the failure. */
  readonly originalPath?: string;
  readonly workingPath?: string;
  readonly cloudSaved?: true;
  readonly localOriginalChanged?: false;
  readonly localSaveUnverified?: true;
}

/** Failure of a file action. It becomes the action's result for the agent. */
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

/** Error codes that are passed on to the agent. */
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

/** Returns the error for a local file that could not be read. */
export function readFailure(content: Exclude<FileContent, { readonly kind: 'read' }>) {
  const kind = content.kind === 'too-large' ? 'file-too-large' : 'read-failed';
  const code = content.kind === 'failed' && errorCode(content.error);
  return new MyFilesFileError(kind, {
    reason: readFailureOf(content).reason,
    ...(code && { code }),
  });
}

/** Converts any error to one for the agent. If it already names a stage, that stage is kept. */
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

/** Runs one step of an action, and adds its name to an error. */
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

/** Runs an operation and converts its error, if it throws. */
export async function mapFileError<Result>(
  work: () => Promise<Result>,
  convert: (failure: MyFilesFileError) => MyFilesFileError,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    throw convert(myFilesFileFailure(error, 'file-operation-failed', 'file-operation'));
  }
}

/** Returns a function for `mapFileError` that adds details. Details of the error itself are kept. */
export function addDetails(details: FileErrorDetails) {
  return (failure: MyFilesFileError) =>
    new MyFilesFileError(failure.kind, { ...details, ...failure.details });
}
