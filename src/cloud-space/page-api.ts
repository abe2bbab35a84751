import { type ArgumentCount, pagePush, pageRequest } from '../common/page-channel.ts';
import type {
  AttachmentPick,
  AttachmentPreview,
  AttentionFeedPage,
  AttentionState,
  CloudSpaceFocus,
  CloudSpaceMessage,
  CloudSpaceOverview,
  CloudSpaceResult,
  CloudSpaceTask,
  CloudSpaceUpdate,
  LocalHandoffRequest,
  LocalHandoffResult,
  MessagePage,
  Reaction,
  ReminderNavigation,
  SendRequest,
  SessionFile,
  TaskPage,
  TaskPatch,
  ThreadPage,
  UploadResult,
} from './records.ts';

const declareRequest = <Arguments extends readonly unknown[], Result>(
  request: string,
  count: ArgumentCount<Arguments>,
) => pageRequest<Arguments, Result>(`cloud-space:${request}`, 'main-window', count);

/** Requests behind the methods of the page global `ravkCloudSpace`. */
export const cloudSpaceRequests = {
  activate: declareRequest<[], void>('activate', 0),
  deactivate: declareRequest<[], void>('deactivate', 0),
  overview: declareRequest<[], CloudSpaceResult<CloudSpaceOverview>>('overview', 0),
  connection: declareRequest<[], 'live' | 'offline' | null>('connection', 0),
  messages: declareRequest<
    [channelId: string, cursor?: string | null],
    CloudSpaceResult<MessagePage>
  >('messages', 2),
  around: declareRequest<[channelId: string, messageId: string], CloudSpaceResult<MessagePage>>(
    'around',
    2,
  ),
  thread: declareRequest<[rootId: string, cursor?: string | null], CloudSpaceResult<ThreadPage>>(
    'thread',
    2,
  ),
  tasks: declareRequest<[channelId: string, cursor?: string | null], CloudSpaceResult<TaskPage>>(
    'tasks',
    2,
  ),
  reactions: declareRequest<
    [channelId: string],
    CloudSpaceResult<Readonly<Record<string, Reaction>>>
  >('reactions', 1),
  send: declareRequest<[request: SendRequest], CloudSpaceResult<CloudSpaceMessage>>('send', 1),
  react: declareRequest<
    [messageId: string, reaction: Reaction],
    CloudSpaceResult<{ readonly reaction: Reaction | null }>
  >('react', 2),
  updateTask: declareRequest<
    [channelId: string, taskId: string, patch: TaskPatch],
    CloudSpaceResult<CloudSpaceTask>
  >('update-task', 3),
  setFocus: declareRequest<[focus: CloudSpaceFocus], void>('set-focus', 1),
  openWeb: declareRequest<[], boolean>('open-web', 0),
  attention: declareRequest<[], AttentionState | null>('attention', 0),
  markAttentionRead: declareRequest<
    [messageIds: readonly string[]],
    CloudSpaceResult<AttentionState>
  >('mark-attention-read', 1),
  markAttentionUnread: declareRequest<
    [messageIds: readonly string[]],
    CloudSpaceResult<AttentionState>
  >('mark-attention-unread', 1),
  markThreadAttentionRead: declareRequest<[rootId: string], CloudSpaceResult<AttentionState>>(
    'mark-thread-attention-read',
    1,
  ),
  attentionFeed: declareRequest<
    [status: 'unread' | 'read', cursor?: string | null],
    CloudSpaceResult<AttentionFeedPage>
  >('attention-feed', 2),
  takePendingNavigation: declareRequest<[], ReminderNavigation | null>(
    'take-pending-navigation',
    0,
  ),
  requestNavigation: declareRequest<[target: ReminderNavigation], void>('request-navigation', 1),
  pickAttachments: declareRequest<[], readonly AttachmentPick[]>('pick-attachments', 0),
  uploadAttachment: declareRequest<[channelId: string, token: string], UploadResult>(
    'upload-attachment',
    2,
  ),
  previewAttachment: declareRequest<[attachmentId: string], CloudSpaceResult<AttachmentPreview>>(
    'preview-attachment',
    1,
  ),
  openAttachment: declareRequest<
    [attachmentId: string, fileName: string],
    CloudSpaceResult<{ readonly action: 'opened' | 'revealed' }>
  >('open-attachment', 2),
  shareFiles: declareRequest<[sessionId: string, replyText: string], readonly SessionFile[]>(
    'share-files',
    2,
  ),
  uploadSessionFile: declareRequest<
    [channelId: string, sessionId: string, path: string],
    UploadResult | { readonly kind: 'file-unavailable' }
  >('upload-session-file', 3),
  downloadToWorkspace: declareRequest<[request: LocalHandoffRequest], LocalHandoffResult>(
    'download-to-workspace',
    1,
  ),
} as const;

export const cloudSpaceUpdated = pagePush<[update: CloudSpaceUpdate]>('cloud-space:updated');

/** Tells the page to call `takePendingNavigation` and go to the returned message. */
export const cloudSpaceNavigate = pagePush('cloud-space:navigate');
