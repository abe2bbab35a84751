export type CloudSpaceFailure =
  | 'signed-out'
  | 'offline'
  | 'profile-incomplete'
  /** Missing, or not visible to this user. */
  | 'not-found'
  | 'failed';

export type CloudSpaceResult<Value> =
  | { readonly kind: 'ok'; readonly value: Value }
  | {
      readonly kind: CloudSpaceFailure;
      /** Set only by a failed overview request, if the name is known. */
      readonly organizationName?: string;
    };

/** A member of a channel: a human, or one of the team's agents. */
export interface Participant {
  readonly kind: 'human' | 'agent';
  readonly id: string;
}

export interface CloudSpaceAttachment {
  readonly id: string;
  readonly fileName: string;
  readonly mimeType: string;
  readonly size: number;
}

export interface SystemNotice {
  readonly failureKind: string;
  readonly agentName: string;
  readonly reason: string;
}

export interface CloudSpaceMention extends Participant {
  readonly displayName: string;
  /** Start and end (exclusive) of the mention in the message's text. */
  readonly start: number;
  readonly end: number;
}

export interface CloudSpaceMessage {
  readonly id: string;
  readonly channelId: string;
  readonly authorKind: 'human' | 'agent' | 'system';
  readonly authorId: string;
  readonly authorName: string;
  readonly text: string;
  readonly kind: string;
  readonly timestamp: string;
  /** Id of the thread's first message. Null if this message is not a reply. */
  readonly parentId: string | null;
  readonly quotedMessageId: string | null;
  readonly quotedAuthorName: string | null;
  readonly quotedText: string | null;
  readonly mentions: readonly CloudSpaceMention[];
  readonly attachments: readonly CloudSpaceAttachment[];
  readonly threadReplyCount: number;
  readonly threadLastReplyAt: string | null;
  readonly systemNotice: SystemNotice | null;
}

export interface MessagePage {
  /** Oldest first. */
  readonly messages: readonly CloudSpaceMessage[];
  readonly olderCursor: string | null;
  readonly newerCursor?: string | null;
}

export interface ThreadPage {
  readonly root: CloudSpaceMessage;
  readonly replies: readonly CloudSpaceMessage[];
  readonly nextCursor: string | null;
}

/** Ids and counts of the unread reminders, without their messages. */
export interface AttentionSnapshot {
  readonly rootMessageIds: readonly string[];
  readonly unreadByChannel: Readonly<Record<string, number>>;
  readonly threadRootIdsByChannel: Readonly<Record<string, readonly string[]>>;
}

/** A message that the user is reminded of. */
export interface AttentionItem {
  readonly messageId: string;
  readonly channelId: string;
  readonly channelName: string;
  readonly threadRootId: string | null;
  /** Null while the reminder is unread. */
  readonly readAt: string | null;
  readonly message: CloudSpaceMessage;
}

export interface AttentionFeedPage {
  readonly items: readonly AttentionItem[];
  readonly nextCursor: string | null;
}

export interface AttentionState extends AttentionSnapshot {
  readonly total: number;
  readonly unread: readonly AttentionItem[];
}

export interface CloudSpaceTask {
  readonly id: string;
  readonly channelId: string;
  readonly title: string;
  readonly laneId: string;
  readonly displayNo: number | null;
  readonly createdBy: string | null;
  readonly rootMessageId: string | null;
  readonly participants: readonly (Participant & {
    readonly role: 'initiator' | 'collaborator';
  })[];
}

export interface TaskLane {
  readonly id: string;
  readonly name: string;
  readonly slug: string;
}

export type TaskCounts = Readonly<
  Record<'doing' | 'review' | 'done' | 'cancelled' | 'total', number>
>;

export interface TaskPage {
  readonly tasks: readonly CloudSpaceTask[];
  readonly lanes: readonly TaskLane[];
  readonly counts: TaskCounts | null;
  readonly nextCursor: string | null;
}

export interface CloudSpaceMember extends Participant {
  readonly name: string;
}

export interface CloudSpaceChannel {
  readonly id: string;
  readonly name: string;
  readonly topic: string;
  readonly members: readonly CloudSpaceMember[];
}

export interface CloudSpaceOverview {
  readonly organizationName: string;
  readonly channels: readonly CloudSpaceChannel[];
  readonly selfId: string | null;
}

export type Reaction = 'like' | 'dislike';

export interface OutgoingMention extends Participant {
  readonly displayName: string;
}

/** A new message to send. */
export interface SendRequest {
  readonly channelId: string;
  readonly text: string;
  readonly taskMode?: true;
  /** Set if and only if `taskMode` is set. */
  readonly collaborators?: readonly Participant[];
  readonly quotedMessageId?: string;
  readonly mentions?: readonly OutgoingMention[];
  readonly parentId?: string;
  readonly attachmentIds?: readonly string[];
}

/** Changes to a task. At least one member is set. */
export interface TaskPatch {
  readonly laneId?: string;
  readonly participants?: readonly Participant[];
}

/** The channel and thread that the page shows. Null while the cloud space is not visible. */
export type CloudSpaceFocus = {
  readonly channelId: string | null;
  readonly threadRootId?: string;
} | null;

/** The message that a reminder leads to. */
export interface ReminderNavigation {
  readonly channelId: string;
  /** Id of the thread's first message, if the message is in a thread. */
  readonly rootId?: string;
  readonly messageId: string;
}

/** A file that the user picked. The page gets a token instead of the file's path. */
export interface AttachmentPick {
  readonly token: string;
  readonly fileName: string;
  readonly size: number;
  readonly mimeType: string;
}

export interface AttachmentPreview {
  readonly mimeType: string;
  readonly bytes: Uint8Array;
}

export type UploadResult = CloudSpaceResult<CloudSpaceAttachment> | { readonly kind: 'too-large' };

/** A file in the working directory of an agent's session that one of its replies mentions. */
export interface SessionFile {
  readonly path: string;
  readonly fileName: string;
  readonly size: number;
  readonly mimeType: string;
}

export interface LocalHandoffRequest {
  readonly workspaceId: string;
  readonly attachments: readonly { readonly id: string; readonly fileName: string }[];
}

export type LocalHandoffFile = { readonly id: string; readonly fileName: string } & (
  | { readonly status: 'ok'; readonly relativePath: string }
  | { readonly status: 'expired' | 'offline' | 'signed-out' | 'failed' }
);

export type LocalHandoffResult =
  | { readonly kind: 'ok'; readonly files: readonly LocalHandoffFile[] }
  | { readonly kind: 'workspace-unavailable' };

/** A change that is pushed to the page. */
export type CloudSpaceUpdate =
  | { readonly kind: 'overview'; readonly result: CloudSpaceResult<CloudSpaceOverview> }
  | {
      readonly kind: 'messages';
      readonly channelId: string;
      readonly result: CloudSpaceResult<MessagePage>;
    }
  /** Has no content: the page fetches the thread again. */
  | { readonly kind: 'thread'; readonly rootId: string }
  | { readonly kind: 'attention'; readonly attention: AttentionState | null }
  | { readonly kind: 'connection'; readonly state: 'live' | 'offline' }
  | { readonly kind: 'reset' };
