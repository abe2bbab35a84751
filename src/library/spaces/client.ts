import {
  type AppServerAccess,
  type AppServerRequest,
  askAppServer,
  signedInState,
} from '../../account/index.ts';
import type { MyFilesCallAnswer, MyFilesClient } from '../contracts.ts';
import type { MyFilesAnswer } from '../records.ts';
import {
  FAILURE_OF_CODE,
  type FailureOfCode,
  myFilesFailureOf,
  TEAM_SPACE_FAILURE_OF_CODE,
} from './failures.ts';
import { myFileNodeOf, myFilesListingOf } from './parse-listing.ts';

interface FileSpaceResource {
  /** Below the workspace's address. */
  readonly path: string;
  readonly failureOfCode: FailureOfCode;
}

const MY_FILES_RESOURCE: FileSpaceResource = { path: 'my-files', failureOfCode: FAILURE_OF_CODE };
const TEAM_SPACE_RESOURCE: FileSpaceResource = {
  path: 'team-space',
  failureOfCode: TEAM_SPACE_FAILURE_OF_CODE,
};

/** A listing comes whole: this is room for several hundred thousand files. */
const MAX_LISTING_BYTES = 256 * 1024 * 1024;

export function createMyFilesClient(access: AppServerAccess): MyFilesClient {
  return createWriteClient(createReadClient(access, MY_FILES_RESOURCE));
}

export function createTeamSpaceClient(access: AppServerAccess): MyFilesClient {
  return createWriteClient(createReadClient(access, TEAM_SPACE_RESOURCE));
}

type ReadClient = Pick<MyFilesClient, 'owner' | 'call' | 'list'>;

function createReadClient(access: AppServerAccess, resource: FileSpaceResource): ReadClient {
  async function ask(
    request: Omit<AppServerRequest, 'path'>,
    path: readonly string[] = [],
  ): Promise<MyFilesCallAnswer> {
    const answer = await askAppServer(access, { ...request, path: [resource.path, ...path] });
    if (answer.kind === 'signed-out') return answer;
    if (answer.kind !== 'answered') return { kind: 'offline' };
    const { status, ok, body } = answer;
    if (!ok) {
      const kind = myFilesFailureOf(status, body, resource.failureOfCode);
      return body ? { kind, body } : { kind };
    }
    if (status === 204) return { kind: 'ok', value: { status, body: {} } };
    return body ? { kind: 'ok', value: { status, body } } : { kind: 'failed' };
  }

  return {
    owner() {
      const state = signedInState(access.session);
      if (!state?.workspaceSlug) return null;
      const { workspaceSlug: slug, signal } = state;
      const userId = state.user?.id;
      return { slug, ...(userId && { userId }), signal };
    },
    call: (method, path, body) => ask({ method, ...(body && { body }) }, path),
    list: async () => parsed(await ask({ maxBytes: MAX_LISTING_BYTES }), myFilesListingOf),
  };
}

function createWriteClient(reader: ReadClient): MyFilesClient {
  const { call } = reader;
  return Object.freeze<MyFilesClient>({
    ...reader,
    async createFolder(parentId, name) {
      const answer = await call('POST', ['folders'], { parentId, name });
      return parsed(answer, ({ folder }) => myFileNodeOf(folder));
    },
    async update(id, change) {
      return parsed(await call('PATCH', [id], change), ({ node }) => myFileNodeOf(node));
    },
    async remove(id) {
      return parsed(await call('DELETE', [id]), () => null);
    },
  });
}

/** What the parser finds in the answer. The fields of a refusal are for callers of `call`. */
function parsed<Value>(
  answer: MyFilesCallAnswer,
  parse: (body: Readonly<Record<string, unknown>>) => Value | undefined,
): MyFilesAnswer<Value> {
  if (answer.kind !== 'ok') return { kind: answer.kind };
  const value = parse(answer.value.body);
  return value === undefined ? { kind: 'failed' } : { kind: 'ok', value };
}
