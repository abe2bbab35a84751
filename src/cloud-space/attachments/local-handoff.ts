import { mkdir, realpath, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CLOUD_SPACE_LOCAL_FOLDER } from '../../common/agent-copies.ts';
import { errorCode } from '../../common/errors.ts';
import type {
  CloudSpaceFailure,
  LocalHandoffFile,
  LocalHandoffRequest,
  LocalHandoffResult,
} from '../records.ts';
import type { CloudSpaceAttachments } from './attachments.ts';
import { removeStaleParts } from './store.ts';

/** Copies files from the channels to where an agent works. */
export interface CloudSpaceLocalHandoff {
  downloadToWorkspace(request: LocalHandoffRequest): Promise<LocalHandoffResult>;
}

export function createCloudSpaceLocalHandoff(
  resolveWorkspace: (workspaceId: string) => Promise<string | null>,
  { downloadAttachment }: Pick<CloudSpaceAttachments, 'downloadAttachment'>,
): CloudSpaceLocalHandoff {
  async function handOver(
    { id, fileName }: LocalHandoffRequest['attachments'][number],
    targetDir: string,
  ): Promise<LocalHandoffFile> {
    const downloaded = await downloadAttachment(id, { targetDir, fileName });
    if (downloaded.kind !== 'ok') return { id, fileName, status: statusOf(downloaded.kind) };
    const relativePath = `${CLOUD_SPACE_LOCAL_FOLDER}/${downloaded.value.fileName}`;
    return { id, fileName, status: 'ok', relativePath };
  }

  return Object.freeze<CloudSpaceLocalHandoff>({
    async downloadToWorkspace({ workspaceId, attachments }) {
      const workspace = await workspaceDirectory(await resolveWorkspace(workspaceId));
      if (workspace === undefined) return { kind: 'workspace-unavailable' };
      if (attachments.length === 0) return { kind: 'ok', files: [] };
      const folder = await channelFolder(workspace);
      if (folder === undefined) return { kind: 'workspace-unavailable' };
      await removeStaleParts(folder).catch(() => undefined);
      const files: LocalHandoffFile[] = [];
      for (const attachment of attachments) {
        // The agent works there meanwhile, and may have put something else in its place.
        const stays = (await channelFolder(workspace)) === folder;
        files.push(
          stays ? await handOver(attachment, folder) : { ...attachment, status: 'failed' },
        );
      }
      return { kind: 'ok', files };
    },
  });
}

function statusOf(kind: CloudSpaceFailure) {
  if (kind === 'not-found') return 'expired';
  return kind === 'offline' || kind === 'signed-out' ? kind : 'failed';
}

/** Never a whole disk. */
async function workspaceDirectory(registered: string | null): Promise<string | undefined> {
  const folder = registered === null ? undefined : await directoryAt(registered);
  return folder === undefined || dirname(folder) === folder ? undefined : folder;
}

/** Nothing when something else bears its name, a link to another folder for example. */
async function channelFolder(workspace: string): Promise<string | undefined> {
  const path = join(workspace, CLOUD_SPACE_LOCAL_FOLDER);
  try {
    await mkdir(path);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') return undefined;
  }
  const folder = await directoryAt(path);
  return folder !== undefined && dirname(folder) === workspace ? folder : undefined;
}

/** The folder itself, where the path may lead to it by links. */
async function directoryAt(path: string): Promise<string | undefined> {
  try {
    const folder = await realpath(path);
    return (await stat(folder)).isDirectory() ? folder : undefined;
  } catch {
    return undefined;
  }
}
