import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { delayed, disconnected, unavailable } from '../common/faults.ts';
import type { ResponseChunks, Routes, StandInResponse } from '../common/stand-in.ts';
import type { TestUser } from '../common/test-users.ts';
import { fullName } from '../common/test-users.ts';
import { type MemberRequest, membersOnly, statePerKey } from './server-module.ts';
import { createTeam, type NewMessage, TASK_LANES, type Team } from './team.ts';

const SPACE = '/s/:slug/api';
const CHANNELS = `GET ${SPACE}/channels`;
const MEMBERS = `GET ${SPACE}/members`;
const AGENTS = `GET ${SPACE}/agents`;
const MESSAGES = `GET ${SPACE}/channels/:channel/messages`;
const ATTENTION = `GET ${SPACE}/attention`;
const EVENTS = `GET ${SPACE}/events`;
const UPLOAD = `POST ${SPACE}/attachments`;
const ATTACHMENT = `GET ${SPACE}/attachments/:id`;

const SCENARIOS = {
  'channels-missing': {
    about: 'there is no list of channels',
    on: CHANNELS,
    response: { status: 404 },
  },
  'members-lost': {
    about: 'the connection is lost during the list of members',
    on: MEMBERS,
    response: disconnected,
  },
  'agents-forbidden': {
    about: 'the list of agents is refused',
    on: AGENTS,
    response: { status: 403 },
  },
  'messages-late': {
    about: 'a page of messages takes three seconds, and is outdated when it arrives',
    on: MESSAGES,
    response: delayed(3000),
  },
  'attention-late': {
    about: 'the list of unread messages takes three seconds, and is outdated when it arrives',
    on: ATTENTION,
    response: delayed(3000),
  },
  'events-refused': {
    about: 'the stream of notices is refused',
    on: EVENTS,
    response: unavailable,
  },
  'events-closed': {
    about: 'the stream of notices ends as soon as it is open',
    on: EVENTS,
    response: { body: ': welcome\n\n', headers: { 'content-type': 'text/event-stream' } },
  },
  'events-silent': {
    about: 'the stream of notices gets no response',
    on: EVENTS,
    response: 'silence',
  },
  'upload-late': {
    about: 'the upload of an attachment takes a second',
    on: UPLOAD,
    response: delayed(1000),
  },
  'attachment-gone': {
    about: 'an attachment was deleted',
    on: ATTACHMENT,
    response: { status: 404 },
  },
  'attachment-endless': {
    about: 'the download of an attachment never ends',
    on: ATTACHMENT,
    response: (real: StandInResponse): StandInResponse => ({ ...real, body: endless() }),
  },
} as const;

async function* endless(): ResponseChunks {
  const piece = new Uint8Array(1024 * 1024);
  while (true) yield piece;
}

const PAGE_LENGTH = 50;
const ANSWER_AFTER_MS = 3000;

/** Creates the channels of each workspace. A colleague is a member of them. */
export function createCloudSpace() {
  const team = statePerKey(createTeam);
  let colleagueAnswers = false;

  const inTeam = (
    handle: (team: Team, request: MemberRequest) => StandInResponse | Promise<StandInResponse>,
  ) => membersOnly((request) => handle(team(request.parameters.slug ?? ''), request));

  function send(team: Team, { user, body }: MemberRequest): StandInResponse {
    const draft = body as unknown as NewMessage & { readonly taskMode?: true };
    const message = team.write({ kind: 'human', id: user.id, name: fullName(user) }, draft);
    if (colleagueAnswers) setTimeout(reply, ANSWER_AFTER_MS, team, user, draft).unref();
    return { body: { ...message } };
  }

  return {
    scenarios: SCENARIOS,
    routes: {
      [CHANNELS]: inTeam(({ channels }) => ({ body: { channels } })),
      [MEMBERS]: inTeam(({ people }) => ({ body: { members: people } })),
      [AGENTS]: inTeam(({ agents }) => ({ body: { agents } })),
      [MESSAGES]: inTeam((team, { path, parameters: { channel = '' } }) =>
        messagePage(team, channel, new URL(path, 'http://app').searchParams),
      ),
      [`POST ${SPACE}/messages`]: inTeam(send),
      [`GET ${SPACE}/messages/:id/thread`]: inTeam((team, { parameters: { id = '' } }) => {
        const root = team.find(id);
        if (!root) return { status: 404 };
        return { body: { root: team.shown(root), replies: team.repliesTo(id) } };
      }),
      [`PUT ${SPACE}/messages/:id/reaction`]: inTeam((team, { user, parameters, body }) => {
        const { id = '' } = parameters;
        const own = team.reactionsOf(user.id);
        const reaction = own.get(id) === body.reaction ? null : String(body.reaction);
        if (reaction === null) own.delete(id);
        else own.set(id, reaction);
        return { body: { reaction } };
      }),
      [`GET ${SPACE}/channels/:channel/reactions`]: inTeam((team, { user, parameters }) => {
        const own = [...team.reactionsOf(user.id)];
        const here = own.filter(([id]) => team.find(id)?.channelId === parameters.channel);
        return { body: Object.fromEntries(here) };
      }),
      [`GET ${SPACE}/channels/:channel/tasks`]: inTeam(({ tasks }, { parameters }) => {
        const here = tasks.filter(({ channelId }) => channelId === parameters.channel);
        const counts = TASK_LANES.map(({ id, slug }) => [
          slug,
          here.filter(({ laneId }) => laneId === id).length,
        ]);
        const total = here.length;
        return {
          body: {
            tasks: here,
            lanes: TASK_LANES,
            counts: { ...Object.fromEntries(counts), total },
          },
        };
      }),
      [`PATCH ${SPACE}/tasks/:id`]: inTeam(({ tasks, notices }, { parameters, body }) => {
        const index = tasks.findIndex(({ id }) => id === parameters.id);
        const task = tasks[index];
        if (!task) return { status: 404 };
        const changed = { ...task, ...(body.laneId ? { laneId: String(body.laneId) } : {}) };
        tasks[index] = changed;
        notices.send('channel.messages', { channelId: task.channelId });
        return { body: changed };
      }),
      [ATTENTION]: inTeam((team, { user }) => attention(team, user.id)),
      [`GET ${SPACE}/attention/feed`]: inTeam((team, { user, path }) => {
        const wanted = new URL(path, 'http://app').searchParams.get('status') === 'unread';
        return { body: { mentions: wanted ? reminders(team, user.id) : [] } };
      }),
      [`PUT ${SPACE}/attention/messages/:mark`]: inTeam((team, { user, parameters, body }) => {
        const unread = team.unreadOf(user.id);
        const ids =
          parameters.mark === 'read-thread'
            ? team.repliesTo(String(body.rootMessageId)).map(({ id }) => id)
            : [body.messageIds].flat().map(String);
        for (const id of ids) parameters.mark === 'unread' ? unread.add(id) : unread.delete(id);
        return attention(team, user.id);
      }),
      [EVENTS]: inTeam(({ notices }) => ({ body: notices.listen() })),
      [UPLOAD]: inTeam(async (team, { content, headers }) => {
        const type = headers['content-type'] ?? '';
        const body = Readable.toWeb(content) as ReadableStream<Uint8Array>;
        const file = (
          await new Response(body, { headers: { 'content-type': type } }).formData()
        ).get('file');
        if (!(file instanceof File)) return { status: 400 };
        const stored = { fileName: file.name, mimeType: file.type, content: await file.bytes() };
        return { status: 201, body: { attachment: team.addFile(stored) } };
      }),
      [ATTACHMENT]: inTeam(({ files }, { parameters: { id = '' } }) => {
        const file = files.get(id);
        if (!file) return { status: 404 };
        // A name may hold half of a surrogate pair, which cannot be encoded.
        const name = encodeURIComponent(file.fileName.toWellFormed());
        const disposition = `attachment; filename*=UTF-8''${name}`;
        const headers = { 'content-type': file.mimeType, 'content-disposition': disposition };
        return { headers, body: file.content };
      }),
    } satisfies Routes,
    /** Returns the channels of the workspace with this slug. */
    team,
    /** Adds messages for a new user to read, and a colleague who replies to theirs. */
    addExamples(): void {
      colleagueAnswers = true;
      const juniper = team('juniper');
      const text = (fileName: string, words: string) =>
        juniper.addFile({ fileName, mimeType: 'text/plain', content: Buffer.from(words) });
      const plan = text('发布计划 launch plan.txt', 'Week 1: texts\nWeek 2: pictures\n');
      const picture = juniper.addFile({
        fileName: 'logo.png',
        mimeType: 'image/png',
        content: readFileSync(join(import.meta.dirname, '../../resources/app-icon.png')),
      });
      const [agent] = juniper.agents;
      juniper.mention('mei', '计划在这里，你看一下？ Here is the plan. Could you have a look?', {
        channelId: 'c1',
        attachmentIds: [plan.id, picture.id],
      });
      if (agent) juniper.write(agent, { channelId: 'c2', text: '今天有饺子。 Dumplings today.' });
    },
  };
}

/** Sends the colleague's reply to a message. */
function reply(team: Team, user: TestUser, { channelId, parentId }: NewMessage): void {
  team.mention(user.id, '好的，我看一下。 Thanks, I will have a look.', { channelId, parentId });
}

/** Returns one page of messages, the newest first. */
function messagePage(team: Team, channelId: string, query: URLSearchParams): StandInResponse {
  if (!team.channels.some(({ id }) => id === channelId)) return { status: 404 };
  const all = team.rootsOf(channelId).toReversed();
  const around = all.findIndex(({ id }) => id === query.get('around'));
  if (query.has('around') && around < 0) return { status: 404 };
  const middle = Math.max(0, around - PAGE_LENGTH / 2);
  const start = Number(query.get('cursor') ?? middle);
  const end = start + PAGE_LENGTH;
  return {
    body: {
      messages: all.slice(start, end),
      nextCursor: end < all.length ? String(end) : null,
      prevCursor: start > 0 ? String(Math.max(0, start - PAGE_LENGTH)) : null,
    },
  };
}

function attention(team: Team, userId: string): StandInResponse {
  const unread = reminders(team, userId).map(({ message }) => message);
  const channels = Object.groupBy(unread, ({ channelId }) => channelId);
  const byChannel = Object.entries(channels).map(([id, list = []]) => [id, list] as const);
  return {
    body: {
      message: {
        unreadMessageIds: unread.filter(({ parentId }) => parentId === null).map(({ id }) => id),
        unreadByChannel: Object.fromEntries(byChannel.map(([id, list]) => [id, list.length])),
        unreadThreadRootIdsByChannel: Object.fromEntries(
          byChannel.map(([id, list]) => [id, list.flatMap(({ parentId }) => parentId ?? [])]),
        ),
      },
    },
  };
}

/** Returns the user's unread reminders, the newest first. */
function reminders(team: Team, userId: string) {
  const unread = team.unreadOf(userId);
  return team.messages
    .filter(({ id }) => unread.has(id))
    .toReversed()
    .map((message) => ({
      message,
      channelName: team.channels.find(({ id }) => id === message.channelId)?.name,
      threadRootId: message.parentId,
      readAt: null,
    }));
}
