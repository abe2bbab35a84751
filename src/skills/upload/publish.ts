import {
  type AppServerAccess,
  askAppServer,
  type ResponseConditions,
} from '../../account/index.ts';
import { isText, nonEmptyText } from '../../common/records.ts';
import type { SkillCategory } from './categories.ts';

export type SkillPublishResult =
  /** Null if the server did not return a hash. */
  | { readonly kind: 'ok'; readonly id: string; readonly contentHash: string | null }
  | {
      readonly kind:
        | 'signed-out'
        | 'forbidden'
        | 'profile-incomplete'
        | 'name-taken'
        | 'invalid'
        | 'offline'
        | 'failed';
    };

/** Publishes a skill, or a new version of it, in the workspace's market. Never rejects. */
export type SkillPublisher = (
  name: string,
  archive: Uint8Array<ArrayBuffer>,
  category: SkillCategory,
  /** Names the workspace, because the user can be moved to another one at any time. */
  conditions: ResponseConditions & { readonly workspaceSlug: string },
) => Promise<SkillPublishResult>;

/** Timeout for an upload that sends no data. */
const STALL_MS = 60_000;
const SKILL_NAME_TAKEN_CODE = 'skill_name_taken';

export function createSkillPublishClient(access: AppServerAccess): SkillPublisher {
  return async (name, archive, category, conditions) => {
    const body = new FormData();
    body.append('package', new File([archive], `${name}.zip`, { type: 'application/zip' }));
    body.append('category', category);
    body.append('visibility', 'workspace');
    const response = await askAppServer(access, {
      method: 'POST',
      path: ['skills'],
      body,
      timeoutMs: STALL_MS,
      limitsSilence: true,
      ...conditions,
    });
    if (response.kind === 'signed-out') return response;
    if (response.kind !== 'answered') {
      return { kind: response.kind === 'timeout' ? 'failed' : 'offline' };
    }
    if (!response.ok) return { kind: publishFailureOf(response.status, response.body ?? {}) };
    const id = nonEmptyText(response.body?.id);
    const contentHash = response.body?.contentHash;
    if (!id) return { kind: 'failed' };
    return { kind: 'ok', id, contentHash: isText(contentHash) ? contentHash : null };
  };
}

function publishFailureOf(
  status: number,
  { code, error }: Readonly<Record<string, unknown>>,
): Exclude<SkillPublishResult['kind'], 'ok'> {
  if (status === 401) return 'signed-out';
  if (status === 403) return 'forbidden';
  if (status === 428) return 'profile-incomplete';
  if (status !== 400) return 'failed';
  // Older servers return only a message.
  const isTaken =
    code === undefined ? isText(error) && error.includes('同名') : code === SKILL_NAME_TAKEN_CODE;
  return isTaken ? 'name-taken' : 'invalid';
}
