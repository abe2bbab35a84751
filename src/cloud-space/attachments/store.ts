import { randomUUID } from 'node:crypto';
import { type FileHandle, open, readdir, realpath, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithRetrySync } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { saveBody } from '../../common/save-body.ts';
import type { CloudSpaceResult } from '../records.ts';
import { claimFile } from './claim-file.ts';
import type { OriginMarker } from './origin-marker.ts';
import { DEFAULT_TRANSFER_TIMEOUT_MS, discardBody } from './receive.ts';

export interface DownloadedAttachment {
  readonly path: string;
  readonly fileName: string;
  readonly size: number;
  /** The system does not know that it comes from the internet. */
  readonly originMarkFailed: boolean;
}

export interface AttachmentStoreOptions {
  readonly markOrigin: OriginMarker | undefined;
  readonly log: Log;
}

export const CLOUD_SPACE_MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;
const MAX_DOWNLOAD_BYTES = 4 * CLOUD_SPACE_MAX_ATTACHMENT_BYTES;

interface Place {
  /** The folder itself, not a link to it. */
  readonly folder: string;
  readonly fileName: string;
}

/** Writes answers of the server to new files. Of one that did not come whole nothing stays. */
export function createAttachmentStore({ markOrigin, log }: AttachmentStoreOptions) {
  function failedAt(stage: string, error: unknown): { readonly kind: 'failed' } {
    log(`attachment download: ${stage} failed (${errorClassOf(error)})`);
    return { kind: 'failed' };
  }

  const notRemoved = (error: unknown) =>
    log(`could not remove a downloaded attachment (${errorClassOf(error)})`);

  /** Answers the size. */
  async function fill(
    file: FileHandle,
    response: Response,
    isCurrent: () => boolean,
  ): Promise<CloudSpaceResult<number>> {
    const body = await saveBody(response, file, MAX_DOWNLOAD_BYTES);
    const unclosed = await file.close().catch((error: unknown) => failedAt('write', error));
    if (!isCurrent()) return { kind: 'signed-out' };
    if (body.kind === 'network-failed') return { kind: 'offline' };
    if (body.kind === 'disk-failed') return failedAt('write', body.error);
    if (body.kind === 'too-large' || unclosed) return { kind: 'failed' };
    return { kind: 'ok', value: body.size };
  }

  /** Gives a whole file its name. */
  async function publish(part: string, { folder, fileName }: Place) {
    const claimed = await claimFile(folder, fileName);
    await claimed.file.close();
    try {
      await checkPlace(folder);
      renameWithRetrySync(part, claimed.path);
    } catch (error) {
      await rm(claimed.path, { force: true }).catch(notRemoved);
      throw error;
    }
    return { path: claimed.path, fileName: claimed.fileName };
  }

  return {
    failedAt,
    notRemoved,
    async store(
      response: Response,
      place: Place,
      isCurrent: () => boolean,
    ): Promise<CloudSpaceResult<DownloadedAttachment>> {
      // Under its own name, half of a file would pass for the whole one after a crash.
      const part = join(place.folder, `.${randomUUID()}.part`);
      try {
        await using file = await open(part, 'wx', 0o600);
        await checkPlace(place.folder);
        const filled = await fill(file, response, isCurrent);
        if (filled.kind !== 'ok') return filled;
        const unmarked = await markOrigin?.(part).catch((error: unknown) =>
          failedAt('mark', error),
        );
        const originMarkFailed = unmarked !== undefined;
        const published = await publish(part, place);
        return { kind: 'ok', value: { ...published, size: filled.value, originMarkFailed } };
      } catch (error) {
        discardBody(response);
        return failedAt('claim', error);
      } finally {
        await rm(part, { force: true }).catch(notRemoved);
      }
    },
  };
}

/** Takes away the halves of files that a killed run has left. What is on its way now is younger. */
export async function removeStaleParts(folder: string): Promise<void> {
  const parts = (await readdir(folder)).filter((name) => /^\.[\da-f-]{36}\.part$/.test(name));
  for (const path of parts.map((name) => join(folder, name))) {
    const { mtimeMs } = await stat(path);
    if (Date.now() - mtimeMs > DEFAULT_TRANSFER_TIMEOUT_MS) await rm(path);
  }
}

/** Throws when a link has taken the folder's place since. */
async function checkPlace(folder: string): Promise<void> {
  if ((await realpath(folder).catch(() => '')) === folder) return;
  throw Object.assign(new Error('The folder has moved.'), { code: 'EXDEV' });
}
