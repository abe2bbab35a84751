import { isText } from '../../common/records.ts';
import { DEFAULT_SKILL_CATEGORY } from './categories.ts';
import { publishOwnSkill } from './publish.ts';
import type { StageFailure } from './records.ts';
import type { UploadRun, UploadRunOptions } from './run.ts';

/** Answers the ids in the market of all skills that the assistant names. */
export async function publishSkills(
  { publish, links, log }: UploadRunOptions,
  { plan, sources, request, tell, isStillSignedIn }: UploadRun,
): Promise<readonly string[] | StageFailure> {
  const items = plan.items.filter((item) => item.category === 'skill');
  const ids: string[] = [];
  const taken: string[] = [];
  const published: string[] = [];
  tell('skills', 0, items.length);
  for (const [index, item] of items.entries()) {
    if (!isStillSignedIn()) return { reason: 'signed-out' };
    const { name, reason, marketId } = item;
    if (reason === 'own-publish' || reason === 'own-update') {
      const source = sources.get(name);
      const category =
        request.skillCategories.get(name) ?? item.skillCategory ?? DEFAULT_SKILL_CATEGORY;
      const slug = plan.workspace;
      const outcome: string | StageFailure =
        source?.kind === 'own'
          ? await publishOwnSkill({
              ...{ item, category, directory: source.directory, slug, publish, links, log },
            })
          : { reason: 'stale' };
      if (isText(outcome)) {
        ids.push(outcome);
        published.push(name);
      } else if (outcome.reason === 'skill-name-taken') {
        taken.push(name);
      } else {
        const isBegun = taken.length + published.length > 0;
        return { ...outcome, ...(isBegun && { skills: { taken, published } }) };
      }
    } else if (item.status !== 'block' && marketId) {
      ids.push(marketId);
    } else {
      return { reason: 'blocked' };
    }
    tell('skills', index + 1, items.length);
  }
  const [first] = taken;
  if (first === undefined) return ids;
  const reference = { kind: 'skill', id: first };
  return { reason: 'skill-name-taken', reference, skills: { taken, published } };
}
