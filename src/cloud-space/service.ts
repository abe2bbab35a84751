import {
  type AppServerAccess,
  type AppServerRequest,
  askAppServer,
  signedInWorkspace,
  workspaceUrl,
} from '../account/index.ts';
import { fetchOverview } from './overview.ts';
import {
  attentionItemOf,
  attentionTotal,
  failureOfStatus,
  isReaction,
  messageOf,
  parseValidEntries,
  rootMessagesOf,
  snapshotOf,
  taskOf,
  taskPageOf,
  textOrNull,
  threadPageOf,
} from './parse-responses.ts';
import type {
  AttentionFeedPage,
  AttentionItem,
  AttentionSnapshot,
  AttentionState,
  CloudSpaceMessage,
  CloudSpaceOverview,
  CloudSpaceResult,
  CloudSpaceTask,
  MessagePage,
  Participant,
  Reaction,
  SendRequest,
  TaskPage,
  TaskPatch,
  ThreadPage,
} from './records.ts';

/** Requests channels, messages, tasks and reminders from the app server. Caches nothing. */
export interface CloudSpaceService {
  overview(): Promise<CloudSpaceResult<CloudSpaceOverview>>;
  messages(channelId: string, cursor?: string): Promise<CloudSpaceResult<MessagePage>>;
  messagesAround(channelId: string, messageId: string): Promise<CloudSpaceResult<MessagePage>>;
  attentionSnapshot(): Promise<CloudSpaceResult<AttentionSnapshot>>;
  attentionFeed(
    status: 'unread' | 'read',
    cursor?: string,
  ): Promise<CloudSpaceResult<AttentionFeedPage>>;
  attention(): Promise<CloudSpaceResult<AttentionState>>;
  markAttentionRead(messageIds: readonly string[]): Promise<CloudSpaceResult<AttentionSnapshot>>;
  markAttentionUnread(messageIds: readonly string[]): Promise<CloudSpaceResult<AttentionSnapshot>>;
  markThreadAttentionRead(rootId: string): Promise<CloudSpaceResult<AttentionSnapshot>>;
  tasks(channelId: string, cursor?: string): Promise<CloudSpaceResult<TaskPage>>;
  updateTask(
    channelId: string,
    taskId: string,
    patch: TaskPatch,
  ): Promise<CloudSpaceResult<CloudSpaceTask>>;
  send(request: SendRequest): Promise<CloudSpaceResult<CloudSpaceMessage>>;
  thread(rootId: string, cursor?: string): Promise<CloudSpaceResult<ThreadPage>>;
  react(
    messageId: string,
    reaction: Reaction,
  ): Promise<CloudSpaceResult<{ readonly reaction: Reaction | null }>>;
  reactions(channelId: string): Promise<CloudSpaceResult<Readonly<Record<string, Reaction>>>>;
  /** Returns the workspace's web address, or null if the user is not signed in to a workspace. */
  webUrl(): string | null;
}

type JsonObject = Readonly<Record<string, unknown>>;
/** Sends a request and parses its response with `parse`. Returns "failed" if `parse` returns null. */
export type FetchAndParse = <Value>(
  request: AppServerRequest,
  parse: (response: JsonObject) => Value | null,
) => Promise<CloudSpaceResult<Value>>;

const MESSAGE_PAGE_LIMIT = 50;
const TASK_PAGE_LIMIT = 50;
const THREAD_PAGE_LIMIT = 200;
const ATTENTION_FEED_LIMIT = 200;
const ATTENTION_FEED_MAX_PAGES = 5;
/** Fits 200 messages of the maximum length, each with a quotation as long. */
const MAX_LONG_PAGE_BYTES = 128 * 1024 * 1024;

export function createCloudSpaceService(access: AppServerAccess): CloudSpaceService {
  const { appOrigin, session } = access;
  const fetchAndParse: FetchAndParse = async (request, parse) => {
    const response = await askAppServer(access, request);
    if (response.kind === 'signed-out') return response;
    if (response.kind !== 'answered') return { kind: 'offline' };
    if (!response.ok) return { kind: failureOfStatus(response.status) };
    const value = response.body && parse(response.body);
    return value === null ? { kind: 'failed' } : { kind: 'ok', value };
  };

  const markAttention = (mark: string, body: JsonObject) =>
    fetchAndParse({ method: 'PUT', path: ['attention', 'messages', mark], body }, snapshotOf);

  const service: CloudSpaceService = {
    overview: () => fetchOverview(fetchAndParse, session),
    messages(channelId, cursor) {
      const query = { limit: MESSAGE_PAGE_LIMIT, cursor };
      return fetchAndParse({ path: ['channels', channelId, 'messages'], query }, (response) => {
        const page = messagePageOf(response, channelId);
        const newerCursor = textOrNull(response.prevCursor);
        return page && newerCursor ? { ...page, newerCursor } : page;
      });
    },
    messagesAround(channelId, messageId) {
      const query = { around: messageId, limit: MESSAGE_PAGE_LIMIT };
      return fetchAndParse({ path: ['channels', channelId, 'messages'], query }, (response) => {
        const page = messagePageOf(response, channelId);
        if (!page?.messages.some(({ id }) => id === messageId)) return null;
        return { ...page, newerCursor: textOrNull(response.prevCursor) };
      });
    },
    attentionSnapshot: () => fetchAndParse({ path: ['attention'] }, snapshotOf),
    attentionFeed(status, cursor) {
      const query = { status, limit: ATTENTION_FEED_LIMIT, cursor };
      const request = { path: ['attention', 'feed'], query, maxBytes: MAX_LONG_PAGE_BYTES };
      return fetchAndParse(request, (response) => {
        if (!Array.isArray(response.mentions)) return null;
        const items = parseValidEntries(response.mentions, attentionItemOf).filter(
          ({ readAt }) => status === 'read' || readAt === null,
        );
        return { items, nextCursor: textOrNull(response.nextCursor) };
      });
    },
    async attention() {
      const snapshot = await service.attentionSnapshot();
      if (snapshot.kind !== 'ok') return snapshot;
      const total = attentionTotal(snapshot.value);
      const unread: AttentionItem[] = [];
      let cursor: string | undefined;
      for (let page = 0; page < ATTENTION_FEED_MAX_PAGES && unread.length < total; page += 1) {
        const feed = await service.attentionFeed('unread', cursor);
        if (feed.kind !== 'ok') return feed;
        unread.push(...feed.value.items);
        cursor = feed.value.nextCursor ?? undefined;
        if (cursor === undefined) break;
      }
      return { kind: 'ok', value: { ...snapshot.value, total, unread } };
    },
    markAttentionRead: (messageIds) => markAttention('read', { messageIds }),
    markAttentionUnread: (messageIds) => markAttention('unread', { messageIds }),
    markThreadAttentionRead: (rootMessageId) => markAttention('read-thread', { rootMessageId }),
    tasks(channelId, cursor) {
      const query = { limit: TASK_PAGE_LIMIT, cursor };
      return fetchAndParse({ path: ['channels', channelId, 'tasks'], query }, (response) =>
        taskPageOf(response, channelId),
      );
    },
    updateTask(channelId, taskId, { laneId, participants }) {
      const body = {
        ...(laneId !== undefined && { laneId }),
        ...(participants && { participants: participants.map(participantOnly) }),
      };
      return fetchAndParse({ method: 'PATCH', path: ['tasks', taskId], body }, (response) => {
        const task = taskOf(response, channelId);
        return task?.id === taskId ? task : null;
      });
    },
    send(request) {
      const { channelId, parentId = null } = request;
      const body = bodyOf(request);
      return fetchAndParse({ method: 'POST', path: ['messages'], body }, (response) => {
        const message = messageOf(response);
        const isExpected = message?.channelId === channelId && message.parentId === parentId;
        return isExpected ? message : null;
      });
    },
    thread(rootId, cursor) {
      const query = { limit: THREAD_PAGE_LIMIT, cursor };
      const path = ['messages', rootId, 'thread'];
      return fetchAndParse({ path, query, maxBytes: MAX_LONG_PAGE_BYTES }, (response) =>
        threadPageOf(response, rootId),
      );
    },
    react(messageId, reaction) {
      const path = ['messages', messageId, 'reaction'];
      return fetchAndParse({ method: 'PUT', path, body: { reaction } }, ({ reaction: current }) =>
        current === null || isReaction(current) ? { reaction: current } : null,
      );
    },
    reactions(channelId) {
      return fetchAndParse({ path: ['channels', channelId, 'reactions'] }, (response) => {
        const entries = Object.entries(response).filter((entry): entry is [string, Reaction] =>
          isReaction(entry[1]),
        );
        return Object.fromEntries(entries);
      });
    },
    webUrl() {
      const slug = signedInWorkspace(session);
      return slug === undefined ? null : (workspaceUrl(appOrigin, slug) ?? null);
    },
  };
  return Object.freeze(service);
}

function messagePageOf(response: JsonObject, channelId: string): MessagePage | null {
  const messages = rootMessagesOf(response, channelId);
  return messages && { messages, olderCursor: textOrNull(response.nextCursor) };
}

function bodyOf(request: SendRequest): JsonObject {
  const { channelId, text, taskMode, collaborators = [], mentions = [] } = request;
  const { quotedMessageId, parentId, attachmentIds = [] } = request;
  return {
    channelId,
    text,
    ...(taskMode && { taskMode, collaborators: collaborators.map(participantOnly) }),
    ...(quotedMessageId !== undefined && { quotedMessageId }),
    ...(parentId !== undefined && { parentId }),
    ...(mentions.length > 0 && { mentions }),
    ...(attachmentIds.length > 0 && { attachmentIds }),
  };
}

const participantOnly = ({ kind, id }: Participant): Participant => ({ kind, id });
