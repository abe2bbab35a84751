import { realpath, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { saveBody } from '../../common/saved-body.ts';
import type { CloudSpaceResult } from '../records.ts';
import { type ClaimedFile, claimFile } from './claim-file.ts';
import type { OriginMarker } from './origin-marker.ts';
import { leave } from './receive.ts';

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

/** Writes answers of the server to new files. Of one that did not come whole nothing stays. */
export function createAttachmentStore({ markOrigin, log }: AttachmentStoreOptions) {
  function failedAt(stage: string, error: unknown): { readonly kind: 'failed' } {
    log(`attachment download: ${stage} failed (${errorClassOf(error)})`);
    return { kind: 'failed' };
  }

  const notRemoved = (error: unknown) =>
    log(`could not remove a downloaded attachment (${errorClassOf(error)})`);

  async function fill(
    { file, path, fileName }: ClaimedFile,
    response: Response,
    isCurrent: () => boolean,
  ): Promise<CloudSpaceResult<DownloadedAttachment>> {
    const body = await saveBody(response, file, MAX_DOWNLOAD_BYTES);
    const unclosed = await file.close().catch((error: unknown) => failedAt('write', error));
    if (!isCurrent()) return { kind: 'signed-out' };
    if (body.kind === 'network-failed') return { kind: 'offline' };
    if (body.kind === 'disk-failed') return failedAt('write', body.error);
    if (body.kind === 'too-large' || unclosed) return { kind: 'failed' };
    const unmarked = await markOrigin?.(path).catch((error: unknown) => failedAt('mark', error));
    const originMarkFailed = unmarked !== undefined;
    return { kind: 'ok', value: { path, fileName, size: body.size, originMarkFailed } };
  }

  return {
    failedAt,
    notRemoved,
    /** `folder` is the folder itself, not a link to it. */
    async store(
      response: Response,
      place: { readonly folder: string; readonly fileName: string },
      isCurrent: () => boolean,
    ): Promise<CloudSpaceResult<DownloadedAttachment>> {
      let claimed: ClaimedFile;
      try {
        claimed = await claimFile(place.folder, place.fileName);
      } catch (error) {
        leave(response);
        return failedAt('claim', error);
      }
      const { file, path } = claimed;
      let stored: CloudSpaceResult<DownloadedAttachment>;
      if ((await realpath(dirname(path)).catch(() => '')) === place.folder) {
        stored = await fill(claimed, response, isCurrent);
      } else {
        // A link has taken the folder's place since.
        leave(response);
        await file.close().catch(() => {});
        stored = failedAt('claim', { code: 'EXDEV' });
      }
      if (stored.kind !== 'ok') await rm(path, { force: true }).catch(notRemoved);
      return stored;
    },
  };
}
