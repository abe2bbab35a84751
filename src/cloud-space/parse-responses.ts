import { isCount, isOneOf, isRecord, nonEmptyText } from '../common/records.ts';
import type {
  AttentionItem,
  AttentionSnapshot,
  CloudSpaceAttachment,
  CloudSpaceFailure,
  CloudSpaceMention,
  CloudSpaceMessage,
  CloudSpaceTask,
  Reaction,
  SystemNotice,
  TaskCounts,
  TaskLane,
  TaskPage,
  ThreadPage,
} from './records.ts';

// Parsers for responses of the app server. They return null for an invalid value.

export function failureOfStatus(status: number): CloudSpaceFailure {
  if (status === 401) return 'signed-out';
  if (status === 428) return 'profile-incomplete';
  return status === 403 || status === 404 ? 'not-found' : 'failed';
}

export const textOrNull = (value: unknown): string | null => nonEmptyText(value) ?? null;
const stringOf = (value: unknown): string => (typeof value === 'string' ? value : '');
const countOf = (value: unknown): number => (isCount(value) ? value : 0);
const textsOf = (value: unknown): readonly string[] =>
  Array.isArray(value) ? [...new Set(value.filter((entry) => nonEmptyText(entry)))] : [];

/** Parses a list and skips invalid entries. Returns an empty list if the value is not a list. */
export function parseValidEntries<Value>(
  value: unknown,
  read: (entry: unknown) => Value | null,
): readonly Value[] {
  if (!Array.isArray(value)) return [];
  return value.map(read).filter((entry) => entry !== null);
}

/** Parses a list. Returns null if any entry is invalid. */
function wholeListOf<Value>(
  value: unknown,
  read: (entry: unknown) => Value | null,
): readonly Value[] | null {
  const list = parseValidEntries(value, read);
  return Array.isArray(value) && list.length === value.length ? list : null;
}

export function messageOf(value: unknown): CloudSpaceMessage | null {
  if (!isRecord(value) || typeof value.text !== 'string') return null;
  const { text, authorKind, quotedText } = value;
  const id = textOrNull(value.id);
  const channelId = textOrNull(value.channelId);
  const timestamp = textOrNull(value.timestamp);
  if (!id || !channelId || !timestamp) return null;
  return {
    id,
    channelId,
    authorKind: isOneOf(['agent', 'system'], authorKind) ? authorKind : 'human',
    authorId: stringOf(value.authorId),
    authorName: stringOf(value.authorName),
    text,
    kind: textOrNull(value.kind) ?? 'message',
    timestamp,
    parentId: textOrNull(value.parentId),
    quotedMessageId: textOrNull(value.quotedMessageId),
    quotedAuthorName: textOrNull(value.quotedAuthorName),
    quotedText: typeof quotedText === 'string' ? quotedText : null,
    mentions: mentionsOf(value.mentions, text),
    attachments: attachmentsOf(value.attachments),
    threadReplyCount: countOf(value.threadReplyCount),
    threadLastReplyAt: textOrNull(value.threadLastReplyAt),
    systemNotice: systemNoticeOf(value.systemNotice),
  };
}

/** Returns the mentions in the order of the text. If two overlap, the later one is dropped. */
export function mentionsOf(value: unknown, text: string): readonly CloudSpaceMention[] {
  const readable = parseValidEntries(value, (entry) => receivedMentionOf(entry, text));
  let end = 0;
  return readable
    .toSorted((one, other) => one.start - other.start)
    .filter((mention) => {
      if (mention.start < end) return false;
      end = mention.end;
      return true;
    });
}

function receivedMentionOf(value: unknown, text: string): CloudSpaceMention | null {
  if (!isRecord(value)) return null;
  const { kind, id, displayName, start, end } = value;
  if (!isParticipantKind(kind) || typeof id !== 'string' || typeof displayName !== 'string') {
    return null;
  }
  if (!isCount(start) || !isCount(end) || start >= end || end > text.length) return null;
  return { kind, id, displayName, start, end };
}

export function isParticipantKind(value: unknown): value is 'human' | 'agent' {
  return isOneOf(['human', 'agent'], value);
}

export function attachmentOf(value: unknown): CloudSpaceAttachment | null {
  if (!isRecord(value)) return null;
  const id = textOrNull(value.id);
  const fileName = textOrNull(value.fileName);
  if (!id || !fileName) return null;
  const mimeType = textOrNull(value.mimeType) ?? 'application/octet-stream';
  return { id, fileName, mimeType, size: countOf(value.size) };
}

function attachmentsOf(value: unknown): readonly CloudSpaceAttachment[] {
  return parseValidEntries(value, attachmentOf);
}

function systemNoticeOf(value: unknown): SystemNotice | null {
  const failureKind = isRecord(value) ? textOrNull(value.failureKind) : null;
  if (!isRecord(value) || !failureKind) return null;
  return { failureKind, agentName: stringOf(value.agentName), reason: stringOf(value.reason) };
}

/** Returns the oldest message first. The server sends the newest first. */
export function rootMessagesOf(
  response: Readonly<Record<string, unknown>>,
  channelId: string,
): readonly CloudSpaceMessage[] | null {
  if (!Array.isArray(response.messages)) return null;
  return parseValidEntries(response.messages, messageOf)
    .filter((message) => message.channelId === channelId)
    .toReversed();
}

export function threadPageOf(
  response: Readonly<Record<string, unknown>>,
  rootId: string,
): ThreadPage | null {
  const root = messageOf(response.root);
  if (root?.id !== rootId || !Array.isArray(response.replies)) return null;
  const replies = parseValidEntries(response.replies, messageOf).filter(
    ({ parentId, channelId }) => parentId === rootId && channelId === root.channelId,
  );
  return { root, replies, nextCursor: textOrNull(response.nextCursor) };
}

/** Returns records by channel id. The server chooses the ids, so check with `Object.hasOwn`. */
export function snapshotOf(response: Readonly<Record<string, unknown>>): AttentionSnapshot | null {
  const { message } = response;
  if (!isRecord(message) || !Array.isArray(message.unreadMessageIds)) return null;
  const { unreadByChannel, unreadThreadRootIdsByChannel } = message;
  if (!isRecord(unreadByChannel)) return null;
  return {
    rootMessageIds: textsOf(message.unreadMessageIds),
    unreadByChannel: byChannel(unreadByChannel, countOf, (count) => count > 0),
    threadRootIdsByChannel: byChannel(
      isRecord(unreadThreadRootIdsByChannel) ? unreadThreadRootIdsByChannel : {},
      textsOf,
      (ids) => ids.length > 0,
    ),
  };
}

function byChannel<Value>(
  record: Readonly<Record<string, unknown>>,
  read: (value: unknown) => Value,
  counts: (value: Value) => boolean,
): Readonly<Record<string, Value>> {
  const entries = Object.entries(record).map(([id, value]) => [id, read(value)] as const);
  return Object.fromEntries(entries.filter(([id, value]) => id !== '' && counts(value)));
}

export function attentionTotal({ unreadByChannel }: AttentionSnapshot): number {
  return Object.values(unreadByChannel).reduce((sum, count) => sum + count, 0);
}

export function attentionItemOf(value: unknown): AttentionItem | null {
  const message = isRecord(value) ? messageOf(value.message) : null;
  if (!isRecord(value) || !message) return null;
  return {
    messageId: message.id,
    channelId: message.channelId,
    channelName: stringOf(value.channelName),
    threadRootId: textOrNull(value.threadRootId),
    readAt: textOrNull(value.readAt),
    message,
  };
}

/** Returns null if any task is invalid: users would rely on an incomplete list. */
export function taskPageOf(
  response: Readonly<Record<string, unknown>>,
  channelId: string,
): TaskPage | null {
  const tasks = wholeListOf(response.tasks, (entry) => taskOf(entry, channelId));
  const lanes = wholeListOf(response.lanes, laneOf);
  const counts = response.counts == null ? null : countsOf(response.counts);
  if (!tasks || !lanes || (response.counts != null && !counts)) return null;
  return { tasks, lanes, counts, nextCursor: textOrNull(response.nextCursor) };
}

export function taskOf(value: unknown, channelId: string): CloudSpaceTask | null {
  if (!isRecord(value) || value.channelId !== channelId || typeof value.title !== 'string') {
    return null;
  }
  const id = textOrNull(value.id);
  const laneId = textOrNull(value.laneId);
  const participants = wholeListOf(value.participants ?? [], taskParticipantOf);
  if (!id || !laneId || (Array.isArray(value.participants) && !participants)) return null;
  return {
    id,
    channelId,
    title: value.title,
    laneId,
    displayNo: countOf(value.displayNo) || null,
    createdBy: textOrNull(value.createdBy),
    rootMessageId: textOrNull(value.rootMessageId),
    participants: participants ?? [],
  };
}

function taskParticipantOf(value: unknown): CloudSpaceTask['participants'][number] | null {
  if (!isRecord(value)) return null;
  const { kind, role } = value;
  const id = textOrNull(value.id);
  if (!id || !isParticipantKind(kind) || !isOneOf(['initiator', 'collaborator'], role)) return null;
  return { kind, id, role };
}

function laneOf(value: unknown): TaskLane | null {
  const id = isRecord(value) ? textOrNull(value.id) : null;
  if (!isRecord(value) || !id || typeof value.name !== 'string') return null;
  return { id, name: value.name, slug: stringOf(value.slug) };
}

function countsOf(value: unknown): TaskCounts | null {
  if (!isRecord(value)) return null;
  const { doing, review, done, cancelled, total } = value;
  if (![doing, review, done, cancelled, total].every(isCount)) return null;
  const counts = { doing, review, done, cancelled, total } as TaskCounts;
  const sum = counts.doing + counts.review + counts.done + counts.cancelled;
  return sum === counts.total ? counts : null;
}

export function isReaction(value: unknown): value is Reaction {
  return isOneOf(['like', 'dislike'], value);
}
