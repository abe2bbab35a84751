import { chmod, lstat, realpath } from 'node:fs/promises';
import { type AppServerAccess, askAppServer, signedInState } from '../../account/index.ts';
import { createBackgroundWork } from '../../common/background-work.ts';
import { discardBody } from '../../common/discard-body.ts';
import { readFileBounded } from '../../common/files.ts';
import { attachmentOf, failureOfStatus } from '../parse-responses.ts';
import type { AttachmentPreview, CloudSpaceResult, UploadResult } from '../records.ts';
import { contentDispositionFileName, safeAttachmentFileName } from './file-names.ts';
import {
  type AttachmentRequest,
  DEFAULT_TRANSFER_TIMEOUT_MS,
  receiveAttachment,
} from './receive.ts';
import {
  type AttachmentStoreOptions,
  CLOUD_SPACE_MAX_ATTACHMENT_BYTES,
  createAttachmentStore,
  type DownloadedAttachment,
} from './store.ts';
import type { TempFolder } from './temp-folder.ts';

/** Transfers files between the team's channels and this computer. */
export interface CloudSpaceAttachments {
  /**
   * Downloads into `targetDir`, which must exist. Without it, the file is only for viewing and goes
   * to the temporary folder.
   */
  downloadAttachment(
    id: string,
    options?: { readonly targetDir?: string; readonly fileName?: string },
  ): Promise<CloudSpaceResult<DownloadedAttachment>>;
  previewAttachment(id: string): Promise<CloudSpaceResult<AttachmentPreview>>;
  uploadAttachment(channelId: string, file: LocalAttachmentFile): Promise<UploadResult>;
  /** Call on sign-out: deletes temporary files. */
  reset(): void;
  clearTempDirSync(): void;
  /** Call when the app quits: aborts downloads and removes incomplete files. */
  stop(): Promise<void>;
}

export interface LocalAttachmentFile {
  /** The real path, with links resolved. */
  readonly path: string;
  readonly fileName: string;
  readonly mimeType: string;
}

export interface AttachmentsOptions extends AttachmentStoreOptions {
  readonly access: AppServerAccess;
  readonly tempFolder: TempFolder;
}

/** Timeout for aborted downloads to remove their incomplete files when the app quits. */
const STOP_TIMEOUT_MS = 3000;

/** SVG is missing because it can contain scripts. */
const CLOUD_SPACE_PREVIEW_MIME_TYPES = ['png', 'jpeg', 'gif', 'webp', 'bmp', 'avif'].map(
  (format) => `image/${format}`,
);

export function createCloudSpaceAttachments(options: AttachmentsOptions): CloudSpaceAttachments {
  const { access, tempFolder } = options;
  const { store, failedAt, logRemovalFailure } = createAttachmentStore(options);
  /** Downloads in the temporary folder, by attachment id. */
  const viewedFiles = new Map<string, DownloadedAttachment>();
  const downloads = createBackgroundWork();
  const shutdown = new AbortController();

  /** Returns a function that tells whether the current user is still signed in. */
  function createUserCheck(): () => boolean {
    const signal = signedInState(access.session)?.signal;
    return () => signal?.aborted === false;
  }

  function createRequest(id: string, download: boolean): AttachmentRequest {
    return { access, id, download, alive: createUserCheck(), signal: shutdown.signal };
  }

  /** Returns the earlier download with its current size, unless its file is gone. */
  async function findViewedFile(id: string): Promise<DownloadedAttachment | undefined> {
    const earlier = viewedFiles.get(id);
    const stats = earlier && (await lstat(earlier.path).catch(() => undefined));
    if (earlier && stats?.isFile()) return { ...earlier, size: stats.size };
    viewedFiles.delete(id);
    return undefined;
  }

  const downloadAttachment: CloudSpaceAttachments['downloadAttachment'] = async (
    id,
    { targetDir, fileName } = {},
  ) => {
    const request = createRequest(id, true);
    const isForViewing = targetDir === undefined;
    const earlier = isForViewing ? await findViewedFile(id) : undefined;
    if (earlier) return { kind: 'ok', value: earlier };

    let folder: string;
    try {
      folder = await realpath(targetDir ?? (await tempFolder.open()));
    } catch (error) {
      return failedAt(isForViewing ? 'mkdir' : 'stat', error);
    }
    const result = await receiveAttachment(request, (response, isCurrent) => {
      const header = response.headers.get('content-disposition');
      const name = safeAttachmentFileName(
        fileName ?? contentDispositionFileName(header) ?? '',
        `attachment-${safeAttachmentFileName(id)}`,
      );
      return store(response, { folder, fileName: name }, isCurrent);
    });
    if (result.kind === 'ok' && isForViewing) {
      // The temporary folder is deleted when the app quits. Read-only files make an editor ask
      // where to save changes.
      await chmod(result.value.path, 0o400).catch((error) => failedAt('protect', error));
      if (request.alive()) viewedFiles.set(id, result.value);
    }
    return result;
  };

  function clearTempDirSync(): void {
    viewedFiles.clear();
    try {
      tempFolder.clearSync();
    } catch (error) {
      logRemovalFailure(error);
    }
  }

  return Object.freeze<CloudSpaceAttachments>({
    downloadAttachment: (id, wanted) => downloads.track(downloadAttachment(id, wanted)),

    previewAttachment(id) {
      return receiveAttachment(createRequest(id, false), async (response, isCurrent) => {
        const mimeType = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase();
        if (!mimeType || !CLOUD_SPACE_PREVIEW_MIME_TYPES.includes(mimeType)) {
          discardBody(response);
          return { kind: 'failed' };
        }
        const chunks: Uint8Array[] = [];
        let size = 0;
        for await (const chunk of response.body ?? []) {
          size += chunk.length;
          if (size > CLOUD_SPACE_MAX_ATTACHMENT_BYTES) return { kind: 'failed' };
          chunks.push(chunk);
        }
        if (!isCurrent()) return { kind: 'signed-out' };
        return { kind: 'ok', value: { mimeType, bytes: Buffer.concat(chunks) } };
      });
    },

    async uploadAttachment(channelId, { path, fileName, mimeType }) {
      const alive = createUserCheck();
      const content = await readFileBounded(path, {
        maxBytes: CLOUD_SPACE_MAX_ATTACHMENT_BYTES,
        checkModifiedTime: true,
        checkParents: true,
      });
      if (content.kind === 'too-large') return { kind: 'too-large' };
      if (content.kind !== 'read') return { kind: 'failed' };
      const body = new FormData();
      body.set('channelId', channelId);
      body.set('file', new File([content.bytes], fileName, { type: mimeType }));
      const response = await askAppServer(access, {
        method: 'POST',
        path: ['attachments'],
        body,
        timeoutMs: DEFAULT_TRANSFER_TIMEOUT_MS,
        alive,
      });
      if (response.kind === 'signed-out') return response;
      if (response.kind !== 'answered') return { kind: 'offline' };
      if (response.status === 413) return { kind: 'too-large' };
      if (!response.ok) return { kind: failureOfStatus(response.status) };
      const attachment = attachmentOf(response.body?.attachment);
      return attachment ? { kind: 'ok', value: attachment } : { kind: 'failed' };
    },

    reset() {
      viewedFiles.clear();
      tempFolder.clear().catch(logRemovalFailure);
    },
    clearTempDirSync,
    async stop() {
      shutdown.abort();
      await downloads.settled(STOP_TIMEOUT_MS);
      clearTempDirSync();
    },
  });
}
