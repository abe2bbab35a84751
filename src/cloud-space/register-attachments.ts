import type { HarnessAccess, ResolveWorkspace } from '../harness/index.ts';
import type { PickFiles } from '../platform/index.ts';
import { createCloudSpaceAttachments } from './attachments/attachments.ts';
import { createCloudSpaceLocalHandoff } from './attachments/local-handoff.ts';
import { registerCloudSpaceAttachmentIpcHandlers } from './attachments/page-requests.ts';
import { createTempFolder } from './attachments/temp-folder.ts';
import type { CloudSpaceBaseOptions } from './cloud-space.ts';
import { registerSessionFileIpcHandlers } from './session-files/page-requests.ts';
import { createSessionFiles } from './session-files/session-files.ts';
import { createHarnessSessionCwd } from './session-files/session-folder.ts';

export interface CloudSpaceFilesOptions extends CloudSpaceBaseOptions {
  readonly pickFiles: PickFiles;
  /** Folder for attachments that the user only views. It is emptied at start. */
  readonly tempDir: string;
  readonly harness: HarnessAccess;
  readonly resolveWorkspace: ResolveWorkspace;
}

/** Starts file transfers between the team's channels, this computer and agents' workspaces. */
export function registerAttachments(options: CloudSpaceFilesOptions) {
  const { appOrigin, session, platform, requests, log } = options;
  const { request, markOrigin } = platform;
  const attachments = createCloudSpaceAttachments({
    access: { appOrigin, session, request },
    tempFolder: createTempFolder(options.tempDir),
    markOrigin,
    log,
  });
  attachments.clearTempDirSync();
  const picks = registerCloudSpaceAttachmentIpcHandlers({ ...options, attachments });
  registerSessionFileIpcHandlers({
    requests,
    attachments,
    sessionFiles: createSessionFiles(createHarnessSessionCwd(options.harness)),
    handoff: createCloudSpaceLocalHandoff(options.resolveWorkspace, attachments),
  });
  session.subscribe(({ status }) => {
    if (status === 'signed-in') return;
    attachments.reset();
    picks.reset();
  });
  return Object.freeze({ stop: attachments.stop });
}
