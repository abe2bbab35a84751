export type CloudSpaceFailure =
  | 'signed-out'
  | 'offline'
  | 'profile-incomplete'
  /** Or nothing that this person may see. */
  | 'not-found'
  | 'failed';

export type CloudSpaceResult<Value> =
  | { readonly kind: 'ok'; readonly value: Value }
  | {
      readonly kind: CloudSpaceFailure;
      /** Only a failed overview tells it, when it is known. */
      readonly organizationName?: string;
    };

/** Somebody in a channel: a person, or an agent of the team. */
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
  /** Where it stands in the message's text. */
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
  /** The root of the thread that it answers in. */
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
  /** The oldest first. */
  readonly messages: readonly CloudSpaceMessage[];
  readonly olderCursor: string | null;
  readonly newerCursor?: string | null;
}

export interface ThreadPage {
  readonly root: CloudSpaceMessage;
  readonly replies: readonly CloudSpaceMessage[];
  readonly nextCursor: string | null;
}

/** What is unread, in counts and ids. */
export interface AttentionSnapshot {
  readonly rootMessageIds: readonly string[];
  readonly unreadByChannel: Readonly<Record<string, number>>;
  readonly threadRootIdsByChannel: Readonly<Record<string, readonly string[]>>;
}

/** One reminder. */
export interface AttentionItem {
  readonly messageId: string;
  readonly channelId: string;
  readonly channelName: string;
  readonly threadRootId: string | null;
  /** Null while it is unread. */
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

/** A new message. What does not apply is absent. */
export interface SendRequest {
  readonly channelId: string;
  readonly text: string;
  readonly taskMode?: true;
  /** Present exactly in task mode. */
  readonly collaborators?: readonly Participant[];
  readonly quotedMessageId?: string;
  readonly mentions?: readonly OutgoingMention[];
  readonly parentId?: string;
  readonly attachmentIds?: readonly string[];
}

/** At least one of the two is present. */
export interface TaskPatch {
  readonly laneId?: string;
  readonly participants?: readonly Participant[];
}

/** What the page shows of the cloud space; null when none of it is on screen. */
export type CloudSpaceFocus = {
  readonly channelId: string | null;
  readonly threadRootId?: string;
} | null;

/** Where a reminder leads. */
export interface ReminderNavigation {
  readonly channelId: string;
  /** When it stands in a thread. */
  readonly rootId?: string;
  readonly messageId: string;
}

/** A file that the person has picked. The page gets a token in place of its path. */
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

/** A file that an agent's answer refers to, in the folder in which that agent works. */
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

/** What the page is told as it happens. */
export type CloudSpaceUpdate =
  | { readonly kind: 'overview'; readonly result: CloudSpaceResult<CloudSpaceOverview> }
  | {
      readonly kind: 'messages';
      readonly channelId: string;
      readonly result: CloudSpaceResult<MessagePage>;
    }
  /** The page reads it again by itself. */
  | { readonly kind: 'thread'; readonly rootId: string }
  | { readonly kind: 'attention'; readonly attention: AttentionState | null }
  | { readonly kind: 'connection'; readonly state: 'live' | 'offline' }
  | { readonly kind: 'reset' };
