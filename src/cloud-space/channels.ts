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

const ask = <Arguments extends readonly unknown[], Result>(
  request: string,
  count: ArgumentCount<Arguments>,
) => pageRequest<Arguments, Result>(`cloud-space:${request}`, 'main-window', count);

/** Requests behind the methods of the page global `ravkCloudSpace`. */
export const cloudSpaceRequests = {
  activate: ask<[], void>('activate', 0),
  deactivate: ask<[], void>('deactivate', 0),
  overview: ask<[], CloudSpaceResult<CloudSpaceOverview>>('overview', 0),
  connection: ask<[], 'live' | 'offline' | null>('connection', 0),
  messages: ask<[channelId: string, cursor?: string | null], CloudSpaceResult<MessagePage>>(
    'messages',
    2,
  ),
  around: ask<[channelId: string, messageId: string], CloudSpaceResult<MessagePage>>('around', 2),
  thread: ask<[rootId: string, cursor?: string | null], CloudSpaceResult<ThreadPage>>('thread', 2),
  tasks: ask<[channelId: string, cursor?: string | null], CloudSpaceResult<TaskPage>>('tasks', 2),
  reactions: ask<[channelId: string], CloudSpaceResult<Readonly<Record<string, Reaction>>>>(
    'reactions',
    1,
  ),
  send: ask<[request: SendRequest], CloudSpaceResult<CloudSpaceMessage>>('send', 1),
  react: ask<
    [messageId: string, reaction: Reaction],
    CloudSpaceResult<{ readonly reaction: Reaction | null }>
  >('react', 2),
  updateTask: ask<
    [channelId: string, taskId: string, patch: TaskPatch],
    CloudSpaceResult<CloudSpaceTask>
  >('update-task', 3),
  setFocus: ask<[focus: CloudSpaceFocus], void>('set-focus', 1),
  openWeb: ask<[], boolean>('open-web', 0),
  attention: ask<[], AttentionState | null>('attention', 0),
  markAttentionRead: ask<[messageIds: readonly string[]], CloudSpaceResult<AttentionState>>(
    'mark-attention-read',
    1,
  ),
  markAttentionUnread: ask<[messageIds: readonly string[]], CloudSpaceResult<AttentionState>>(
    'mark-attention-unread',
    1,
  ),
  markThreadAttentionRead: ask<[rootId: string], CloudSpaceResult<AttentionState>>(
    'mark-thread-attention-read',
    1,
  ),
  attentionFeed: ask<
    [status: 'unread' | 'read', cursor?: string | null],
    CloudSpaceResult<AttentionFeedPage>
  >('attention-feed', 2),
  takePendingNavigation: ask<[], ReminderNavigation | null>('take-pending-navigation', 0),
  requestNavigation: ask<[target: ReminderNavigation], void>('request-navigation', 1),
  pickAttachments: ask<[], readonly AttachmentPick[]>('pick-attachments', 0),
  uploadAttachment: ask<[channelId: string, token: string], UploadResult>('upload-attachment', 2),
  previewAttachment: ask<[attachmentId: string], CloudSpaceResult<AttachmentPreview>>(
    'preview-attachment',
    1,
  ),
  openAttachment: ask<
    [attachmentId: string, fileName: string],
    CloudSpaceResult<{ readonly action: 'opened' | 'revealed' }>
  >('open-attachment', 2),
  shareFiles: ask<[sessionId: string, replyText: string], readonly SessionFile[]>('share-files', 2),
  uploadSessionFile: ask<
    [channelId: string, sessionId: string, path: string],
    UploadResult | { readonly kind: 'file-unavailable' }
  >('upload-session-file', 3),
  downloadToWorkspace: ask<[request: LocalHandoffRequest], LocalHandoffResult>(
    'download-to-workspace',
    1,
  ),
} as const;

export const cloudSpaceUpdated = pagePush<[update: CloudSpaceUpdate]>('cloud-space:updated');

/** Tells the page to call `takePendingNavigation` and go to the returned message. */
export const cloudSpaceNavigate = pagePush('cloud-space:navigate');
