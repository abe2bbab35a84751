import type { AppServerAccess } from '../account/index.ts';
import { isRecord, nonEmptyText } from '../common/records.ts';
import { parseValidEntries, textOrNull } from './parse-responses.ts';
import type {
  CloudSpaceChannel,
  CloudSpaceMember,
  CloudSpaceOverview,
  CloudSpaceResult,
} from './records.ts';
import type { FetchAndParse } from './service.ts';

const DIRECTORY_PAGE_LIMIT = 200;
const DIRECTORY_MAX_PAGES = 200;

type Names = ReadonlyMap<string, string>;

/** Fetches the team's name, channels, members and agents in parallel. */
export async function fetchOverview(
  fetchAndParse: FetchAndParse,
  session: Pick<AppServerAccess['session'], 'getState'>,
): Promise<CloudSpaceResult<CloudSpaceOverview>> {
  const state = session.getState();
  const knownName = state.status === 'signed-in' ? nonEmptyText(state.workspaceName) : undefined;
  const [organization, channels, members, agents] = await Promise.all([
    knownName === undefined
      ? fetchWorkspaceName(fetchAndParse)
      : { kind: 'ok' as const, value: knownName },
    fetchAndParse({ path: ['channels'] }, (response) => ({ list: response.channels })),
    fetchMembers(fetchAndParse),
    fetchAndParse({ path: ['agents'] }, (response) => namesIn(response.agents)),
  ]);
  const parts = [organization, channels, members, agents];
  const name = organization.kind === 'ok' ? organization.value : undefined;

  if (parts.some(({ kind }) => kind === 'signed-out')) return { kind: 'signed-out' };
  const failed = (kind: 'offline' | 'profile-incomplete' | 'failed') => ({
    kind,
    ...(name !== undefined && { organizationName: name }),
  });
  for (const kind of ['offline', 'profile-incomplete'] as const) {
    if (parts.some((part) => part.kind === kind)) return failed(kind);
  }
  if (name === undefined || channels.kind !== 'ok' || members.kind !== 'ok')
    return failed('failed');
  if (agents.kind !== 'ok' || !Array.isArray(channels.value.list)) return failed('failed');
  const directory = { human: members.value, agent: agents.value };
  return {
    kind: 'ok',
    value: {
      organizationName: name,
      channels: parseValidEntries(channels.value.list, (entry) => channelOf(entry, directory)),
      selfId: state.status === 'signed-in' ? textOrNull(state.user?.id) : null,
    },
  };
}

function fetchWorkspaceName(fetchAndParse: FetchAndParse): Promise<CloudSpaceResult<string>> {
  return fetchAndParse({ path: ['api', 'workspace'], outsideWorkspace: true }, ({ kind, name }) =>
    kind === 'ok' ? textOrNull(name) : null,
  );
}

/** Fetches the names of the team's members. Leaves out members beyond the page limit. */
async function fetchMembers(fetchAndParse: FetchAndParse): Promise<CloudSpaceResult<Names>> {
  const names = new Map<string, string>();
  let cursor: string | undefined;
  for (let page = 0; page < DIRECTORY_MAX_PAGES; page += 1) {
    const query = { limit: DIRECTORY_PAGE_LIMIT, cursor };
    const result = await fetchAndParse({ path: ['members'], query }, ({ members, nextCursor }) => {
      const found = namesIn(members);
      return found && { found, next: nonEmptyText(nextCursor) };
    });
    if (result.kind !== 'ok') return result;
    for (const [id, name] of result.value.found) names.set(id, name);
    cursor = result.value.next;
    if (cursor === undefined) break;
  }
  return { kind: 'ok', value: names };
}

function namesIn(list: unknown): Names | null {
  if (!Array.isArray(list)) return null;
  const entries = parseValidEntries(list, (entry) => {
    const id = isRecord(entry) ? textOrNull(entry.id) : null;
    return isRecord(entry) && id ? ([id, textOrNull(entry.name) ?? id] as const) : null;
  });
  return new Map(entries);
}

function channelOf(
  value: unknown,
  directory: Readonly<Record<CloudSpaceMember['kind'], Names>>,
): CloudSpaceChannel | null {
  if (!isRecord(value) || value.hidden === true) return null;
  const id = textOrNull(value.id);
  const name = textOrNull(value.name);
  if (!id || !name) return null;
  const members = parseValidEntries(value.memberIds, (memberId) =>
    memberOf(textOrNull(memberId), directory),
  );
  return { id, name, topic: typeof value.topic === 'string' ? value.topic : '', members };
}

function memberOf(
  id: string | null,
  directory: Readonly<Record<CloudSpaceMember['kind'], Names>>,
): CloudSpaceMember | null {
  if (!id) return null;
  for (const kind of ['human', 'agent'] as const) {
    const name = directory[kind].get(id);
    if (name !== undefined) return { id, kind, name };
  }
  return null;
}
