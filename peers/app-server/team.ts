import type {
  CloudSpaceMention,
  CloudSpaceMessage,
  CloudSpaceTask,
  Participant,
} from '../../src/cloud-space/records.ts';
import { fullName, TEST_USERS } from '../common/test-users.ts';
import { createNotices } from './notices.ts';
import { statePerKey } from './server-module.ts';

export interface Member extends Participant {
  readonly name: string;
}

export interface NewMessage {
  readonly channelId: string;
  readonly text: string;
  readonly parentId?: string | undefined;
  readonly quotedMessageId?: string | undefined;
  readonly mentions?: readonly (Participant & { readonly displayName: string })[];
  readonly attachmentIds?: readonly string[];
  /** Starts a task with these participants. */
  readonly collaborators?: readonly Participant[] | undefined;
}

export interface StoredFile {
  readonly fileName: string;
  readonly mimeType: string;
  readonly content: Uint8Array;
}

/** A member of every team who never signs in. */
export const TEST_COLLEAGUE: Member = { kind: 'human', id: 'ines', name: 'Ines Falk' };
const AGENT: Member = { kind: 'agent', id: 'scout', name: 'Scout' };
/** The channels of the workspaces, by slug. */
const CHANNELS: Readonly<
  Record<string, readonly Readonly<Record<'id' | 'name' | 'topic', string>>[]>
> = {
  juniper: [
    { id: 'c1', name: 'launch', topic: '秋季发布 · The autumn launch' },
    { id: 'c2', name: 'lunch', topic: '' },
  ],
  birch: [{ id: 'b1', name: 'garden', topic: '' }],
};
export const TASK_LANES = ['doing', 'review', 'done', 'cancelled'].map((slug) => ({
  id: `lane-${slug}`,
  name: slug,
  slug,
}));

export type Team = ReturnType<typeof createTeam>;

/** Creates the channels of one workspace, with each member's unread messages. */
export function createTeam(slug: string) {
  const people: readonly Member[] = [
    ...TEST_USERS.filter(({ workspace }) => workspace).map((user) => ({
      kind: 'human' as const,
      id: user.id,
      name: fullName(user),
    })),
    TEST_COLLEAGUE,
  ];
  const channels = (CHANNELS[slug] ?? []).map((channel) => ({
    ...channel,
    memberIds: [...people, AGENT].map(({ id }) => id),
  }));
  const [first] = channels;
  const messages: CloudSpaceMessage[] = [];
  const tasks: CloudSpaceTask[] = [];
  const files = new Map<string, StoredFile>();
  /** Returns the ids of the unread messages that mention the user. */
  const unreadOf = statePerKey(() => new Set<string>());
  /** Returns the user's reactions, by message id. */
  const reactionsOf = statePerKey(() => new Map<string, string>());
  const notices = createNotices();

  const find = (id: unknown) => messages.find((message) => message.id === id);

  function addFile(file: StoredFile) {
    const id = `a${files.size + 1}`;
    files.set(id, file);
    return describeFile(id, file);
  }

  function write(author: Member, draft: NewMessage): CloudSpaceMessage {
    const { channelId, text, parentId = null, attachmentIds = [] } = draft;
    const quoted = find(draft.quotedMessageId);
    const message: CloudSpaceMessage = {
      id: `m${messages.length + 1}`,
      channelId,
      authorKind: author.kind,
      authorId: author.id,
      authorName: author.name,
      text,
      kind: 'message',
      timestamp: new Date().toISOString(),
      parentId,
      quotedMessageId: quoted?.id ?? null,
      quotedAuthorName: quoted?.authorName ?? null,
      quotedText: quoted?.text ?? null,
      mentions: mentionsIn(text, draft.mentions ?? []),
      attachments: attachmentIds.flatMap((id) => {
        const file = files.get(id);
        return file ? [describeFile(id, file)] : [];
      }),
      threadReplyCount: 0,
      threadLastReplyAt: null,
      systemNotice: null,
    };
    messages.push(message);
    if (draft.collaborators) addTask(message, draft.collaborators);
    notices.send('channel.messages', { channelId });
    if (parentId !== null) notices.send('thread', { messageId: parentId });
    const mentioned = message.mentions.filter(
      ({ kind, id }) => kind === 'human' && id !== author.id,
    );
    for (const { id } of mentioned) unreadOf(id).add(message.id);
    if (mentioned.length > 0) notices.send('attention');
    return message;
  }

  function addTask(root: CloudSpaceMessage, collaborators: readonly Participant[]): void {
    tasks.push({
      id: `t${tasks.length + 1}`,
      channelId: root.channelId,
      title: root.text.split('\n')[0] ?? '',
      laneId: 'lane-doing',
      displayNo: tasks.length + 1,
      createdBy: root.authorId,
      rootMessageId: root.id,
      participants: [
        { kind: 'human', id: root.authorId, role: 'initiator' },
        ...collaborators.map(({ kind, id }) => ({ kind, id, role: 'collaborator' as const })),
      ],
    });
  }

  /** Returns the message with the number of its replies. */
  function shown(message: CloudSpaceMessage): CloudSpaceMessage {
    const replies = messages.filter(({ parentId }) => parentId === message.id);
    const last = replies.at(-1)?.timestamp ?? null;
    return { ...message, threadReplyCount: replies.length, threadLastReplyAt: last };
  }

  return {
    people,
    agents: [AGENT],
    channels,
    messages,
    tasks,
    files,
    notices,
    find,
    addFile,
    write,
    rootsOf: (channelId: string) =>
      messages.filter((each) => each.channelId === channelId && each.parentId === null).map(shown),
    repliesTo: (rootId: string) => messages.filter(({ parentId }) => parentId === rootId),
    shown,
    unreadOf,
    reactionsOf,
    /** Sends a message in which the colleague mentions the user. */
    mention(
      userId: string,
      text: string,
      place: Omit<NewMessage, 'text'> = { channelId: first?.id ?? '' },
    ) {
      const displayName = people.find(({ id }) => id === userId)?.name ?? userId;
      const mentions = [{ kind: 'human' as const, id: userId, displayName }];
      return write(TEST_COLLEAGUE, { ...place, text: `@${displayName} ${text}`, mentions });
    },
  };
}

function describeFile(id: string, { fileName, mimeType, content }: StoredFile) {
  return { id, fileName, mimeType, size: content.length };
}

/** Returns the mentions with their positions in the text. */
function mentionsIn(
  text: string,
  mentioned: NonNullable<NewMessage['mentions']>,
): CloudSpaceMention[] {
  return mentioned.flatMap((mention) => {
    const words = `@${mention.displayName}`;
    const start = text.indexOf(words);
    return start < 0 ? [] : [{ ...mention, start, end: start + words.length }];
  });
}
