import { requiredId, requiredText } from '../common/page-arguments.ts';
import { isOneOf, isRecord } from '../common/records.ts';
import { isParticipantKind, isReaction } from './parse-responses.ts';
import type {
  CloudSpaceFocus,
  LocalHandoffRequest,
  OutgoingMention,
  Participant,
  Reaction,
  ReminderNavigation,
  SendRequest,
  TaskPatch,
} from './records.ts';

// Parsers for the arguments of page requests. Each throws an error with a message for the page.

const CLOUD_SPACE_MAX_ATTACHMENTS_PER_MESSAGE = 10;
const MAX_MESSAGE_LENGTH = 50_000;
const MAX_CURSOR_LENGTH = 2048;
const MAX_DISPLAY_NAME_LENGTH = 200;
/** Limit for each list of mentions, collaborators or participants. */
const MAX_PEOPLE = 50;
const MAX_MARKED_MESSAGES = 1000;
const CLOUD_SPACE_MAX_HANDOFF_ATTACHMENTS = 500;
const WORKSPACE_ID = /^[\w-]{1,200}$/;
const MAX_REPLY_LENGTH = 200_000;

function optionalId(value: unknown, label: string): string | undefined {
  return value == null ? undefined : requiredId(value, label);
}

export function optionalCursor(value: unknown, label = 'Cursor'): string | undefined {
  return value == null ? undefined : requiredText(value, label, MAX_CURSOR_LENGTH);
}

export function reactionOf(value: unknown): Reaction {
  if (isReaction(value)) return value;
  throw new Error('Reaction must be like or dislike.');
}

export function focusOf(value: unknown): CloudSpaceFocus {
  if (value == null) return null;
  if (!isRecord(value)) throw new Error('Focus must be an object or null.');
  const channelId = optionalId(value.channelId, 'Channel id');
  if (channelId === undefined) return { channelId: null };
  const threadRootId = optionalId(value.threadRootId, 'Thread root id');
  return { channelId, ...(threadRootId !== undefined && { threadRootId }) };
}

/** Returns the ids without duplicates. */
export function messageIdsOf(value: unknown): readonly string[] {
  const missing = 'Message ids are required.';
  const ids = listOf(value, MAX_MARKED_MESSAGES, missing);
  if (ids.length === 0) throw new Error(missing);
  return [...new Set(ids.map((id) => requiredId(id, 'Message id')))];
}

export function feedStatusOf(value: unknown): 'unread' | 'read' {
  if (isOneOf(['unread', 'read'], value)) return value;
  throw new Error('Feed status must be unread or read.');
}

export function navigationOf(value: unknown): ReminderNavigation {
  if (!isRecord(value)) throw new Error('Navigation is required.');
  const channelId = requiredId(value.channelId, 'Channel id');
  const messageId = requiredId(value.messageId, 'Message id');
  const rootId = optionalId(value.rootId, 'Thread root id');
  return { channelId, ...(rootId !== undefined && { rootId }), messageId };
}

export function downloadRequestOf(value: unknown): LocalHandoffRequest {
  if (!isRecord(value)) throw new Error('Download request is invalid.');
  const { workspaceId } = value;
  if (typeof workspaceId !== 'string' || !WORKSPACE_ID.test(workspaceId)) {
    throw new Error('Workspace id is invalid.');
  }
  const list = listOf(
    value.attachments,
    CLOUD_SPACE_MAX_HANDOFF_ATTACHMENTS,
    'Attachments are invalid.',
  );
  const attachments = list.map((entry) => {
    if (!isRecord(entry)) throw new Error('Attachment is invalid.');
    const id = requiredId(entry.id, 'Attachment id');
    return { id, fileName: requiredText(entry.fileName, 'File name') };
  });
  return { workspaceId, attachments };
}

/** Accepts an empty text. */
export function replyTextOf(value: unknown): string {
  if (typeof value === 'string' && value.length <= MAX_REPLY_LENGTH) return value;
  throw new Error('Reply text is required.');
}

export function sendRequestOf(value: unknown): SendRequest {
  if (!isRecord(value)) throw new Error('Message is required.');
  const channelId = requiredId(value.channelId, 'Channel id');
  const attachmentIds = listOf(
    value.attachmentIds ?? [],
    CLOUD_SPACE_MAX_ATTACHMENTS_PER_MESSAGE,
    'Attachments are invalid.',
  ).map((id) => requiredId(id, 'Attachment id'));
  const text = messageTextOf(value.text, attachmentIds.length > 0);
  const quotedMessageId = optionalId(value.quotedMessageId, 'Quoted message id');
  const parentId = optionalId(value.parentId, 'Parent message id');
  const mentions =
    value.mentions == null
      ? undefined
      : listOf(value.mentions, MAX_PEOPLE, 'Mentions are invalid.').map(mentionOf);
  const collaborators = collaboratorsOf(value, {
    isRoot: parentId === undefined && quotedMessageId === undefined && text.trim() !== '',
  });
  return {
    channelId,
    text,
    ...(collaborators && { taskMode: true, collaborators }),
    ...(quotedMessageId !== undefined && { quotedMessageId }),
    ...(mentions && { mentions }),
    ...(parentId !== undefined && { parentId }),
    ...(attachmentIds.length > 0 && { attachmentIds }),
  };
}

function messageTextOf(value: unknown, hasAttachments: boolean): string {
  if (typeof value === 'string' && value.length <= MAX_MESSAGE_LENGTH) {
    if (hasAttachments || value.trim() !== '') return value;
  }
  throw new Error('Message text is required.');
}

function mentionOf(value: unknown): OutgoingMention {
  const invalid = 'Mention is invalid.';
  const displayName = isRecord(value) ? value.displayName : undefined;
  if (typeof displayName !== 'string' || displayName.length > MAX_DISPLAY_NAME_LENGTH) {
    throw new Error(invalid);
  }
  if (displayName.trim() === '') throw new Error(invalid);
  return { ...participantOf(value, invalid, 'Mention id'), displayName };
}

/** Returns undefined unless the message starts a task (task mode). */
function collaboratorsOf(
  { taskMode, collaborators }: Readonly<Record<string, unknown>>,
  { isRoot }: { readonly isRoot: boolean },
): readonly Participant[] | undefined {
  if (taskMode !== undefined && typeof taskMode !== 'boolean') {
    throw new Error('Task mode is invalid.');
  }
  if (taskMode && !isRoot) throw new Error('Task must be a new text root.');
  const invalid = 'Collaborators are invalid.';
  if (!taskMode && collaborators !== undefined) throw new Error(invalid);
  if (!taskMode) return undefined;
  const list = collaborators === undefined ? [] : listOf(collaborators, MAX_PEOPLE, invalid);
  return list.map((entry) => participantOf(entry, 'Collaborator is invalid.', 'Collaborator id'));
}

export function taskPatchOf(value: unknown): TaskPatch {
  if (!isRecord(value)) throw new Error('Task patch is required.');
  const laneId = value.laneId === undefined ? undefined : requiredId(value.laneId, 'Lane id');
  const participants =
    value.participants === undefined
      ? undefined
      : listOf(value.participants, MAX_PEOPLE, 'Participants are invalid.').map((entry) =>
          participantOf(entry, 'Participant is invalid.', 'Participant id'),
        );
  if (laneId === undefined && !participants) throw new Error('Task patch is empty.');
  return { ...(laneId !== undefined && { laneId }), ...(participants && { participants }) };
}

function participantOf(value: unknown, invalid: string, label: string): Participant {
  if (!isRecord(value) || !isParticipantKind(value.kind)) throw new Error(invalid);
  return { kind: value.kind, id: requiredId(value.id, label) };
}

function listOf(value: unknown, maxLength: number, message: string): readonly unknown[] {
  if (Array.isArray(value) && value.length <= maxLength) return value;
  throw new Error(message);
}
