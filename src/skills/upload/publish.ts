import { type AppServerAccess, askAppServer } from '../../account/index.ts';
import { isText, nonEmptyText } from '../../common/records.ts';
import type { SkillCategory } from './categories.ts';

export type SkillPublishResult =
  /** The hash is the server's own, when it told one. */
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

/** Puts a skill into the workspace's market, or a new version of one. Never fails. */
export type SkillPublisher = (
  name: string,
  archive: Uint8Array<ArrayBuffer>,
  category: SkillCategory,
) => Promise<SkillPublishResult>;

const TIMEOUT_MS = 60_000;
const SKILL_NAME_TAKEN_CODE = 'skill_name_taken';

export function createSkillPublishClient(access: AppServerAccess): SkillPublisher {
  return async (name, archive, category) => {
    const body = new FormData();
    body.append('package', new File([archive], `${name}.zip`, { type: 'application/zip' }));
    body.append('category', category);
    body.append('visibility', 'workspace');
    const answer = await askAppServer(access, {
      method: 'POST',
      path: ['skills'],
      body,
      timeoutMs: TIMEOUT_MS,
    });
    if (answer.kind === 'signed-out') return answer;
    if (answer.kind !== 'answered') {
      return { kind: answer.kind === 'timeout' ? 'failed' : 'offline' };
    }
    if (!answer.ok) return { kind: publishFailureOf(answer.status, answer.body ?? {}) };
    const id = nonEmptyText(answer.body?.id);
    const contentHash = answer.body?.contentHash;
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
  // Older servers say it in words alone.
  const isTaken =
    code === undefined ? isText(error) && error.includes('同名') : code === SKILL_NAME_TAKEN_CODE;
  return isTaken ? 'name-taken' : 'invalid';
}
