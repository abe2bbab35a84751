import {
  type AppServerAccess,
  type AppServerRequest,
  askAppServer,
  signedInState,
} from '../../account/index.ts';
import type { MyFilesCallAnswer, MyFilesClient } from '../contracts.ts';
import type { MyFilesResult } from '../records.ts';
import {
  FAILURE_OF_CODE,
  type FailureOfCode,
  myFilesFailureOf,
  TEAM_SPACE_FAILURE_OF_CODE,
} from './failures.ts';
import { myFileNodeOf, myFilesListingOf } from './parse-listing.ts';

interface FileSpaceResource {
  /** First segment of the path in the workspace's API. */
  readonly path: string;
  readonly failureOfCode: FailureOfCode;
}

const MY_FILES_RESOURCE: FileSpaceResource = { path: 'my-files', failureOfCode: FAILURE_OF_CODE };
const TEAM_SPACE_RESOURCE: FileSpaceResource = {
  path: 'team-space',
  failureOfCode: TEAM_SPACE_FAILURE_OF_CODE,
};

/** Size limit for a listing, which has no pages. Enough for several hundred thousand files. */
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
    const response = await askAppServer(access, { ...request, path: [resource.path, ...path] });
    if (response.kind === 'signed-out') return response;
    if (response.kind !== 'answered') return { kind: 'offline' };
    const { status, ok, body } = response;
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
      const response = await call('POST', ['folders'], { parentId, name });
      return parsed(response, ({ folder }) => myFileNodeOf(folder));
    },
    async update(id, change) {
      return parsed(await call('PATCH', [id], change), ({ node }) => myFileNodeOf(node));
    },
    async remove(id) {
      return parsed(await call('DELETE', [id]), () => null);
    },
  });
}

/** Parses a successful response. Removes the response body of a failed one. */
function parsed<Value>(
  response: MyFilesCallAnswer,
  parse: (body: Readonly<Record<string, unknown>>) => Value | undefined,
): MyFilesResult<Value> {
  if (response.kind !== 'ok') return { kind: response.kind };
  const value = parse(response.value.body);
  return value === undefined ? { kind: 'failed' } : { kind: 'ok', value };
}
