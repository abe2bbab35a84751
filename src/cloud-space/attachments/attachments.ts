import { chmod, lstat, realpath } from 'node:fs/promises';
import { type AppServerAccess, askAppServer } from '../../account/index.ts';
import { createBackgroundWork } from '../../common/background-work.ts';
import { readFileBounded } from '../../common/files.ts';
import { attachmentOf, failureOfStatus } from '../parse-responses.ts';
import type { AttachmentPreview, CloudSpaceResult, UploadResult } from '../records.ts';
import { contentDispositionFileName, safeAttachmentFileName } from './file-names.ts';
import {
  type AttachmentRequest,
  DEFAULT_TRANSFER_TIMEOUT_MS,
  discardBody,
  receiveAttachment,
} from './receive.ts';
import {
  type AttachmentStoreOptions,
  CLOUD_SPACE_MAX_ATTACHMENT_BYTES,
  createAttachmentStore,
  type DownloadedAttachment,
} from './store.ts';
import type { TempFolder } from './temp-folder.ts';

/** Brings files from the channels to this computer, and back. */
export interface CloudSpaceAttachments {
  /** Into that folder, which must be there; else to where files lie that a person only looks at. */
  downloadAttachment(
    id: string,
    options?: { readonly targetDir?: string; readonly fileName?: string },
  ): Promise<CloudSpaceResult<DownloadedAttachment>>;
  previewAttachment(id: string): Promise<CloudSpaceResult<AttachmentPreview>>;
  uploadAttachment(channelId: string, file: LocalAttachmentFile): Promise<UploadResult>;
  /** What is under way ends, and then comes to nothing. */
  reset(): void;
  clearTempDirSync(): void;
  /** The app ends. Half of a file would look like the whole one. */
  stop(): Promise<void>;
}

export interface LocalAttachmentFile {
  /** Of the file itself, not of a link to it. */
  readonly path: string;
  readonly fileName: string;
  readonly mimeType: string;
}

export interface AttachmentsOptions extends AttachmentStoreOptions {
  readonly access: AppServerAccess & AttachmentRequest['access'];
  readonly tempFolder: TempFolder;
}

/** How long a quit waits for what has come so far to be removed. */
const LAST_DOWNLOAD_MS = 3000;

/** No SVG: it can hold scripts. */
const CLOUD_SPACE_PREVIEW_MIME_TYPES = ['png', 'jpeg', 'gif', 'webp', 'bmp', 'avif'].map(
  (format) => `image/${format}`,
);

export function createCloudSpaceAttachments(options: AttachmentsOptions): CloudSpaceAttachments {
  const { access, tempFolder } = options;
  const { store, failedAt, notRemoved } = createAttachmentStore(options);
  /** By attachment, what has been looked at already. */
  const remembered = new Map<string, DownloadedAttachment>();
  const downloads = createBackgroundWork();
  const ended = new AbortController();
  /** Another one since each reset. */
  let era = {};

  function aliveFromNow(): () => boolean {
    const mine = era;
    return () => era === mine;
  }

  function requestFromNow(id: string, download: boolean): AttachmentRequest {
    return { access, id, download, alive: aliveFromNow(), signal: ended.signal };
  }

  /** As it is now, under the name that it got the first time. */
  async function findRemembered(id: string): Promise<DownloadedAttachment | undefined> {
    const known = remembered.get(id);
    const stats = known && (await lstat(known.path).catch(() => undefined));
    if (known && stats?.isFile()) return { ...known, size: stats.size };
    remembered.delete(id);
    return undefined;
  }

  const downloadAttachment: CloudSpaceAttachments['downloadAttachment'] = async (
    id,
    { targetDir, fileName } = {},
  ) => {
    const request = requestFromNow(id, true);
    const isLookedAt = targetDir === undefined;
    const known = isLookedAt ? await findRemembered(id) : undefined;
    if (known) return { kind: 'ok', value: known };

    let folder: string;
    try {
      folder = await realpath(targetDir ?? (await tempFolder.open()));
    } catch (error) {
      return failedAt(isLookedAt ? 'mkdir' : 'stat', error);
    }
    const answer = await receiveAttachment(request, (response, isCurrent) => {
      const header = response.headers.get('content-disposition');
      const name = safeAttachmentFileName(
        fileName ?? contentDispositionFileName(header) ?? '',
        `attachment-${safeAttachmentFileName(id)}`,
      );
      return store(response, { folder, fileName: name }, isCurrent);
    });
    if (answer.kind === 'ok' && isLookedAt) {
      // The folder goes in the end, with all that is in it. So whoever changes the file is asked
      // where to save it.
      await chmod(answer.value.path, 0o400).catch((error) => failedAt('protect', error));
      if (request.alive()) remembered.set(id, answer.value);
    }
    return answer;
  };

  function clearTempDirSync(): void {
    remembered.clear();
    try {
      tempFolder.clearSync();
    } catch (error) {
      notRemoved(error);
    }
  }

  return Object.freeze<CloudSpaceAttachments>({
    downloadAttachment: (id, wanted) => downloads.track(downloadAttachment(id, wanted)),

    previewAttachment(id) {
      return receiveAttachment(requestFromNow(id, false), async (response, isCurrent) => {
        const mimeType = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase();
        if (!mimeType || !CLOUD_SPACE_PREVIEW_MIME_TYPES.includes(mimeType)) {
          discardBody(response);
          return { kind: 'failed' };
        }
        const pieces: Uint8Array[] = [];
        let size = 0;
        for await (const piece of response.body ?? []) {
          size += piece.length;
          if (size > CLOUD_SPACE_MAX_ATTACHMENT_BYTES) return { kind: 'failed' };
          pieces.push(piece);
        }
        if (!isCurrent()) return { kind: 'signed-out' };
        return { kind: 'ok', value: { mimeType, bytes: Buffer.concat(pieces) } };
      });
    },

    async uploadAttachment(channelId, { path, fileName, mimeType }) {
      const alive = aliveFromNow();
      const content = await readFileBounded(path, {
        maxBytes: CLOUD_SPACE_MAX_ATTACHMENT_BYTES,
        checkModifiedTime: true,
      });
      if (content.kind === 'too-large') return { kind: 'too-large' };
      if (content.kind !== 'read') return { kind: 'failed' };
      const body = new FormData();
      body.set('channelId', channelId);
      body.set('file', new File([content.bytes], fileName, { type: mimeType }));
      const answer = await askAppServer(access, {
        method: 'POST',
        path: ['attachments'],
        body,
        timeoutMs: DEFAULT_TRANSFER_TIMEOUT_MS,
        alive,
      });
      if (answer.kind === 'signed-out') return answer;
      if (answer.kind !== 'answered') return { kind: 'offline' };
      if (answer.status === 413) return { kind: 'too-large' };
      if (!answer.ok) return { kind: failureOfStatus(answer.status) };
      const attachment = attachmentOf(answer.body?.attachment);
      return attachment ? { kind: 'ok', value: attachment } : { kind: 'failed' };
    },

    reset() {
      era = {};
      remembered.clear();
      tempFolder.clear().catch(notRemoved);
    },
    clearTempDirSync,
    async stop() {
      ended.abort();
      await downloads.settled(LAST_DOWNLOAD_MS);
      clearTempDirSync();
    },
  });
}
