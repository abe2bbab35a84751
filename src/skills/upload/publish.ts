import { type AppServerAccess, askAppServer } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isText, nonEmptyText } from '../../common/records.ts';
import { storedZip } from '../archives/stored-zip.ts';
import type { SkillCategory } from './categories.ts';
import type { UploadLinks } from './links.ts';
import type { SkillItem, StageFailure } from './records.ts';
import { readSkillPackage } from './skill-package.ts';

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
      ...{ method: 'POST', path: ['skills'], body, timeoutMs: TIMEOUT_MS },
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

/** Publishes a skill as the person has seen it in the plan. Answers its id in the market. */
export async function publishOwnSkill(options: {
  readonly item: SkillItem;
  readonly category: SkillCategory;
  readonly directory: string;
  readonly slug: string;
  readonly publish: SkillPublisher;
  readonly links: Pick<UploadLinks, 'putPublishedSkill'>;
  readonly log: Log;
}): Promise<string | StageFailure> {
  const { item, category, directory, slug, links, log } = options;
  const { name } = item;
  const reference = { kind: 'skill', id: name };
  const read = await readSkillPackage(directory).catch((error: unknown) => {
    const reason = describeError(error);
    log(`run — stage=skills skill=${name} the directory could not be read (${reason})`);
  });
  if (read?.kind !== 'ok' || read.contentHash !== item.contentHash) return { reason: 'stale' };
  const archive = storedZip(read.files);
  if (!archive) return { reason: 'skill-invalid', reference };

  const answer = await options.publish(name, new Uint8Array(archive), category);
  if (answer.kind === 'name-taken') return { reason: 'skill-name-taken', reference };
  if (answer.kind === 'invalid') return { reason: 'skill-invalid', reference };
  if (answer.kind !== 'ok') return { reason: answer.kind };
  const { id: marketId } = answer;
  const { contentHash } = read;
  if (answer.contentHash !== null && answer.contentHash !== contentHash) {
    log(`run — stage=skills skill=${name} Plivex answered another contentHash than this machine's`);
  }
  await links.putPublishedSkill(slug, name, { marketId, contentHash, category });
  const outcome = item.reason === 'own-update' ? 'updated' : 'new';
  log(`published own skill ${name} as ${marketId} (${outcome})`);
  return marketId;
}
