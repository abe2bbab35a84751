import { describeError } from '../../common/errors.ts';
import { isText } from '../../common/records.ts';
import { storedZip } from '../archives/stored-zip.ts';
import { DEFAULT_SKILL_CATEGORY } from './categories.ts';
import type { SkillItem, StageFailure } from './records.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import { readSkillPackage } from './skill-package.ts';

/** Publishes the user's own skills. Returns the market ids of all skills of the assistant. */
export async function publishSkills(
  options: UploadRunOptions,
  run: AssistantUploadRun,
): Promise<readonly string[] | StageFailure> {
  const { plan, reportProgress, isStillSignedIn } = run;
  const items = plan.items.filter((item) => item.category === 'skill');
  const ids: string[] = [];
  const taken: string[] = [];
  const published: string[] = [];
  reportProgress('skills', 0, items.length);
  for (const [index, item] of items.entries()) {
    if (!isStillSignedIn()) return { reason: 'signed-out' };
    const { name, reason, marketId } = item;
    if (reason === 'own-publish' || reason === 'own-update') {
      const outcome = await publishOwnSkill(options, run, item);
      if (isText(outcome)) {
        ids.push(outcome);
        published.push(name);
      } else if (outcome.reason === 'skill-name-taken') {
        taken.push(name);
      } else {
        const hasResults = taken.length + published.length > 0;
        return { ...outcome, ...(hasResults && { skills: { taken, published } }) };
      }
    } else if (item.status !== 'block' && marketId) {
      ids.push(marketId);
    } else {
      return { reason: 'blocked' };
    }
    reportProgress('skills', index + 1, items.length);
  }
  const [first] = taken;
  if (first === undefined) return ids;
  const reference = { kind: 'skill', id: first };
  return { reason: 'skill-name-taken', reference, skills: { taken, published } };
}

/** Publishes a skill if it is still the same as in the plan. Returns its market id. */
async function publishOwnSkill(
  { publish, links, log }: UploadRunOptions,
  { plan, sources, request, isStillSignedIn }: AssistantUploadRun,
  { name, reason, skillCategory = DEFAULT_SKILL_CATEGORY, contentHash }: SkillItem,
): Promise<string | StageFailure> {
  const source = sources.get(name);
  if (source?.kind !== 'own') return { reason: 'stale' };
  const logProblem = (problem: string) => log(`run — stage=skills skill=${name} ${problem}`);
  const read = await readSkillPackage(source.directory).catch((error: unknown) =>
    logProblem(`the directory could not be read (${describeError(error)})`),
  );
  if (read?.kind !== 'ok' || read.contentHash !== contentHash) return { reason: 'stale' };

  const reference = { kind: 'skill', id: name };
  const archive = storedZip(read.files);
  if (!archive) return { reason: 'skill-invalid', reference };
  const category = request.skillCategories.get(name) ?? skillCategory;
  const result = await publish(name, new Uint8Array(archive), category, {
    workspaceSlug: plan.workspace,
    alive: isStillSignedIn,
  });
  if (result.kind === 'name-taken') return { reason: 'skill-name-taken', reference };
  if (result.kind === 'invalid') return { reason: 'skill-invalid', reference };
  if (result.kind !== 'ok') return { reason: result.kind };
  if (result.contentHash !== null && result.contentHash !== contentHash) {
    logProblem("Plivex answered another contentHash than this machine's");
  }
  const { id: marketId } = result;
  await links.putPublishedSkill(plan.workspace, name, { marketId, contentHash, category });
  const outcome = reason === 'own-update' ? 'updated' : 'new';
  log(`published own skill ${name} as ${marketId} (${outcome})`);
  return marketId;
}
