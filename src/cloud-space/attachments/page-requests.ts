import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { fileExtension, normalizedBaseName } from '../../common/file-names.ts';
import { mimeTypeOf } from '../../common/mime-types.ts';
import { requiredId, requiredText } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { PickFiles, Platform } from '../../platform/index.ts';
import { cloudSpaceRequests } from '../page-api.ts';
import type { AttachmentPick } from '../records.ts';
import { chooseAttachmentsTitle } from '../texts.ts';
import type { CloudSpaceAttachments, LocalAttachmentFile } from './attachments.ts';

export interface AttachmentPageOptions {
  readonly requests: PageRequestRegistry;
  readonly attachments: CloudSpaceAttachments;
  readonly platform: Pick<Platform, 'openPath' | 'revealPath'>;
  readonly pickFiles: PickFiles;
}

const MAX_REMEMBERED_PICKS = 500;

/**
 * File types that are safe to open because the system does not execute them. Other files are only
 * shown in their folder.
 */
const SAFE_TO_OPEN: ReadonlySet<string> = new Set(
  [
    'pdf docx xlsx pptx odt ods odp pages numbers key rtf',
    'txt md csv tsv log json',
    'png jpg jpeg gif webp bmp avif heic heif tif tiff',
    'mp3 wav m4a aac flac ogg mp4 mov m4v webm avi mkv',
  ]
    .join(' ')
    .split(' ')
    .map((extension) => `.${extension}`),
);

/** Handles page requests about attachments. Pages get tokens and ids, never file paths. */
export function registerCloudSpaceAttachmentIpcHandlers(options: AttachmentPageOptions) {
  const { requests, attachments, platform, pickFiles } = options;
  /** Picked files by token, oldest first. */
  const picks = new Map<string, LocalAttachmentFile>();

  async function pick(chosen: string): Promise<AttachmentPick | undefined> {
    try {
      const path = await realpath(chosen);
      const stats = await stat(path);
      if (!stats.isFile()) return undefined;
      const fileName = normalizedBaseName(chosen);
      const mimeType = mimeTypeOf(fileName);
      const token = randomUUID();
      picks.set(token, { path, fileName, mimeType });
      for (const [oldest] of picks) {
        if (picks.size <= MAX_REMEMBERED_PICKS) break;
        picks.delete(oldest);
      }
      return { token, fileName, size: stats.size, mimeType };
    } catch {
      // The file was deleted after the user picked it.
      return undefined;
    }
  }

  requests.handle(cloudSpaceRequests.pickAttachments, async () => {
    const paths = await pickFiles({ kind: 'files', title: chooseAttachmentsTitle });
    const picked = await Promise.all(paths.map(pick));
    return picked.filter((each) => each !== undefined);
  });

  requests.handle(cloudSpaceRequests.uploadAttachment, ([channelId, token]) => {
    const file = picks.get(requiredText(token, 'File token'));
    if (!file) return { kind: 'failed' };
    return attachments.uploadAttachment(requiredId(channelId, 'Channel id'), file);
  });

  requests.handle(cloudSpaceRequests.previewAttachment, ([id]) =>
    attachments.previewAttachment(requiredId(id, 'Attachment id')),
  );

  requests.handle(cloudSpaceRequests.openAttachment, async ([attachmentId, name]) => {
    const id = requiredId(attachmentId, 'Attachment id');
    const fileName = requiredText(name, 'File name');
    const downloaded = await attachments.downloadAttachment(id, { fileName });
    if (downloaded.kind !== 'ok') return downloaded;
    const { path, originMarkFailed } = downloaded.value;
    const opens = SAFE_TO_OPEN.has(fileExtension(path)) && !originMarkFailed;
    if (opens && (await platform.openPath(path)) === '') {
      return { kind: 'ok', value: { action: 'opened' } };
    }
    const failure = await platform.revealPath(path);
    return failure === '' ? { kind: 'ok', value: { action: 'revealed' } } : { kind: 'failed' };
  });

  return {
    /** Call on sign-out, so that the next user cannot send files that this one picked. */
    reset: () => picks.clear(),
  };
}
