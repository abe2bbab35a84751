import { randomUUID } from 'node:crypto';
import { type FileHandle, open, readdir, realpath, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithRetrySync } from '../../common/atomic-files.ts';
import { discardBody } from '../../common/discard-body.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { saveBody } from '../../common/save-body.ts';
import type { Platform } from '../../platform/index.ts';
import type { CloudSpaceResult } from '../records.ts';
import { claimFile } from './claim-file.ts';
import { DEFAULT_TRANSFER_TIMEOUT_MS } from './receive.ts';

export interface DownloadedAttachment {
  readonly path: string;
  readonly fileName: string;
  readonly size: number;
  /** True if the file could not be marked as downloaded from the internet. */
  readonly originMarkFailed: boolean;
}

export interface AttachmentStoreOptions {
  readonly markOrigin: Platform['markOrigin'];
  readonly log: Log;
}

export const CLOUD_SPACE_MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;
const MAX_DOWNLOAD_BYTES = 4 * CLOUD_SPACE_MAX_ATTACHMENT_BYTES;

interface Destination {
  /** The real path, with links resolved. */
  readonly folder: string;
  readonly fileName: string;
}

/** Saves server responses as new files. Removes a file whose download fails. */
export function createAttachmentStore({ markOrigin, log }: AttachmentStoreOptions) {
  function failedAt(stage: string, error: unknown): { readonly kind: 'failed' } {
    log(`attachment download: ${stage} failed (${errorClassOf(error)})`);
    return { kind: 'failed' };
  }

  const logRemovalFailure = (error: unknown) =>
    log(`could not remove a downloaded attachment (${errorClassOf(error)})`);

  /** Writes the response into the file, closes it, and returns its size. */
  async function writeBody(
    file: FileHandle,
    response: Response,
    isCurrent: () => boolean,
  ): Promise<CloudSpaceResult<number>> {
    const body = await saveBody(response, file, MAX_DOWNLOAD_BYTES);
    const closeFailure = await file.close().catch((error: unknown) => failedAt('write', error));
    if (!isCurrent()) return { kind: 'signed-out' };
    if (body.kind === 'network-failed') return { kind: 'offline' };
    if (body.kind === 'disk-failed') return failedAt('write', body.error);
    if (body.kind === 'too-large' || closeFailure) return { kind: 'failed' };
    return { kind: 'ok', value: body.size };
  }

  /** Moves a complete download to its final name. */
  async function moveToFinalName(part: string, { folder, fileName }: Destination) {
    const claimed = await claimFile(folder, fileName);
    await claimed.file.close();
    try {
      await assertNotMoved(folder);
      renameWithRetrySync(part, claimed.path);
    } catch (error) {
      await rm(claimed.path, { force: true }).catch(logRemovalFailure);
      throw error;
    }
    return { path: claimed.path, fileName: claimed.fileName };
  }

  return {
    failedAt,
    logRemovalFailure,
    async store(
      response: Response,
      destination: Destination,
      isCurrent: () => boolean,
    ): Promise<CloudSpaceResult<DownloadedAttachment>> {
      // A hidden temporary name: after a crash, an incomplete file must not look complete.
      const part = join(destination.folder, `.${randomUUID()}.part`);
      try {
        await using file = await open(part, 'wx', 0o600);
        await assertNotMoved(destination.folder);
        const filled = await writeBody(file, response, isCurrent);
        if (filled.kind !== 'ok') return filled;
        const markFailure = await markOrigin(part).catch((error: unknown) =>
          failedAt('mark', error),
        );
        const originMarkFailed = markFailure !== undefined;
        const published = await moveToFinalName(part, destination);
        return { kind: 'ok', value: { ...published, size: filled.value, originMarkFailed } };
      } catch (error) {
        discardBody(response);
        return failedAt('claim', error);
      } finally {
        await rm(part, { force: true }).catch(logRemovalFailure);
      }
    },
  };
}

/**
 * Removes incomplete downloads that an earlier run of the app left behind. Younger files may belong
 * to a running download.
 */
export async function removeStaleParts(folder: string): Promise<void> {
  const parts = (await readdir(folder)).filter((name) => /^\.[\da-f-]{36}\.part$/.test(name));
  for (const path of parts.map((name) => join(folder, name))) {
    const { mtimeMs } = await stat(path);
    if (Date.now() - mtimeMs > DEFAULT_TRANSFER_TIMEOUT_MS) await rm(path);
  }
}

/** Throws if the folder's path leads elsewhere now, because a link has replaced the folder. */
async function assertNotMoved(folder: string): Promise<void> {
  if ((await realpath(folder).catch(() => '')) === folder) return;
  throw Object.assign(new Error('The folder has moved.'), { code: 'EXDEV' });
}
