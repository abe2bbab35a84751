import { randomUUID } from 'node:crypto';
import { open, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { renameWithRetrySync } from '../../common/atomic-files.ts';
import { libraryFailureReasonOf } from '../local/failure-reason.ts';
import { fileStage, MyFilesFileError, myFilesFileFailure } from './file-error.ts';
import type { AgentRequest, LocalFile } from './workspace.ts';

/**
 * Replaces a local file, unless it has changed since it was read. A failure before the last step leaves
 * the file as it was. After that, the error is "local-save-unverified".
 */
export async function replaceUnchanged(
  source: Pick<LocalFile, 'path' | 'sha256'>,
  result: Omit<LocalFile, 'path'>,
  request: AgentRequest,
  read: (path: string) => Promise<LocalFile>,
): Promise<void> {
  const { path } = source;
  const checkUnchanged = async () => {
    const present = await read(path);
    request.checkCurrent();
    if (present.path !== path || present.sha256 !== source.sha256) {
      throw new MyFilesFileError('local-conflict');
    }
  };
  await checkUnchanged();
  const temporary = join(dirname(path), `.my-files-${randomUUID()}.tmp`);
  try {
    await fileStage('stage-local-write', () => writeLike(path, temporary, result.bytes));
    await fileStage('validate-local-before-publish', checkUnchanged);
    await fileStage('publish-local', async () => renameWithRetrySync(temporary, path));
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
  const unverified = (error?: unknown) => {
    const { details } = myFilesFileFailure(error, '', 'verify-local');
    return new MyFilesFileError('local-save-unverified', {
      ...details,
      stage: 'verify-local',
      path,
    });
  };
  const written = await read(path).catch((error: unknown) => {
    throw unverified(error);
  });
  if (written.sha256 !== result.sha256) throw unverified();
}

/** Creates a file with the permissions of another one, and flushes it to the disk. */
async function writeLike(model: string, path: string, bytes: Uint8Array): Promise<void> {
  const { mode } = await stat(model);
  // The new file is renamed over the other one, which the system allows even for a read-only file.
  const isWritable = (mode & 0o200) !== 0 && (await canOpenForWriting(model));
  if (!isWritable) {
    const details = { code: 'EACCES', reason: 'permission' } as const;
    throw new MyFilesFileError('file-operation-failed', details);
  }
  await using file = await open(path, 'wx', 0o600);
  // `open` would apply the umask of the process.
  await file.chmod(mode & 0o777);
  await file.writeFile(bytes);
  await file.sync();
}

/** Returns false for a file that only another account may change. */
async function canOpenForWriting(path: string): Promise<boolean> {
  try {
    await (await open(path, 'r+')).close();
    return true;
  } catch (error) {
    if (libraryFailureReasonOf(error) === 'permission') return false;
    throw error;
  }
}
