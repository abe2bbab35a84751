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

/** Copies attachments from the team's channels into an agent's workspace. */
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
        // The agent works here meanwhile and may have replaced the folder since the last file.
        const isUnchanged = (await channelFolder(workspace)) === folder;
        files.push(
          isUnchanged ? await handOver(attachment, folder) : { ...attachment, status: 'failed' },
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

/** Returns undefined if the folder is missing, or is the root of a disk. */
async function workspaceDirectory(registered: string | null): Promise<string | undefined> {
  const folder = registered === null ? undefined : await directoryAt(registered);
  return folder === undefined || dirname(folder) === folder ? undefined : folder;
}

/**
 * Creates the folder for channel files. Returns undefined if something else has its name, such as a
 * link to another folder.
 */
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

/** Returns the folder's real path, with links resolved. */
async function directoryAt(path: string): Promise<string | undefined> {
  try {
    const folder = await realpath(path);
    return (await stat(folder)).isDirectory() ? folder : undefined;
  } catch {
    return undefined;
  }
}
