import { requiredId, requiredText } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { CloudSpaceAttachments } from '../attachments/attachments.ts';
import type { CloudSpaceLocalHandoff } from '../attachments/local-handoff.ts';
import { cloudSpaceRequests } from '../page-api.ts';
import { downloadRequestOf, replyTextOf } from '../page-arguments.ts';
import { MAX_SHARE_PATH_LENGTH } from './reply-paths.ts';
import type { SessionFiles } from './session-files.ts';

/** Handles page requests about files that are copied between a channel and an agent's workspace. */
export function registerSessionFileIpcHandlers(options: {
  readonly requests: PageRequestRegistry;
  readonly sessionFiles: SessionFiles;
  readonly handoff: CloudSpaceLocalHandoff;
  readonly attachments: Pick<CloudSpaceAttachments, 'uploadAttachment'>;
}): void {
  const { requests, sessionFiles, handoff, attachments } = options;
  requests.handle(cloudSpaceRequests.shareFiles, ([sessionId, replyText]) =>
    sessionFiles.referencedFiles(requiredId(sessionId, 'Session id'), replyTextOf(replyText)),
  );
  requests.handle(cloudSpaceRequests.uploadSessionFile, async (values) => {
    const channelId = requiredId(values[0], 'Channel id');
    const sessionId = requiredId(values[1], 'Session id');
    const path = requiredText(values[2], 'File path', MAX_SHARE_PATH_LENGTH);
    const file = await sessionFiles.resolve(sessionId, path);
    if (!file) return { kind: 'file-unavailable' };
    return attachments.uploadAttachment(channelId, file);
  });
  requests.handle(cloudSpaceRequests.downloadToWorkspace, ([request]) =>
    handoff.downloadToWorkspace(downloadRequestOf(request)),
  );
}
