import { signedInUserId } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import { toWorkspaceAssistantId } from '../assistants/records.ts';
import type { WorkspaceAssistantsRefresh } from '../assistants/service.ts';
import { DEFAULT_SKILL_CATEGORY, type SkillCategory } from './categories.ts';
import { lostCreate } from './lost-create.ts';
import { type PreparedUpload, prepareUpload, type UploadPlannerOptions } from './plan.ts';
import { publishOwnSkill, type SkillPublisher } from './publish.ts';
import type {
  StageFailure,
  UploadProgress,
  UploadRunResult,
  UploadStage,
  WrittenAssistant,
} from './records.ts';
import { type MaterialToSend, sendMaterials, type UploadSpaces } from './send-materials.ts';
import { materialKey } from './source-record.ts';
import {
  type AssistantFields,
  type AssistantMaterial,
  type AssistantsWriteClient,
  type AssistantWriteResult,
  changedFieldsOf,
  type WriteTarget,
} from './write-client.ts';

export interface UploadRunRequest {
  readonly assistantId: string;
  /** Of the plan that the person has agreed to. */
  readonly digest: string;
  /** Also over what colleagues have changed. */
  readonly force: boolean;
  /** As a new one, although there was one. */
  readonly recreate: boolean;
  /** The person's choice, by the skill's name. */
  readonly skillCategories: ReadonlyMap<string, SkillCategory>;
}

export interface UploadRunOptions extends UploadPlannerOptions {
  readonly client: AssistantsWriteClient;
  readonly materials: UploadSpaces;
  readonly publish: SkillPublisher;
  readonly refreshWorkspace: () => Promise<WorkspaceAssistantsRefresh>;
}

type TellProgress = (stage: UploadStage, done: number, total: number) => void;

/** One run, with what its stages leave for the next ones. */
interface Run extends PreparedUpload {
  readonly request: UploadRunRequest;
  readonly tell: TellProgress;
  skills: readonly string[];
  materials: readonly AssistantMaterial[];
  /** What each material became in this run, by its key. */
  readonly nodes: Map<string, string>;
}

/** Does what the person has agreed to, if it still is what there is to do. */
export async function runUpload(
  options: UploadRunOptions,
  request: UploadRunRequest,
  onProgress: (progress: UploadProgress) => void,
): Promise<UploadRunResult> {
  const { refreshWorkspace, log } = options;
  const { assistantId, digest, recreate } = request;
  const prepared = await prepareUpload(options, assistantId);
  if (prepared.kind === 'unavailable') {
    return { kind: 'failed', stage: 'plan', reason: prepared.reason };
  }
  const { plan, digestWhileLinked } = prepared;
  const isConfirmed = digest === plan.digest || (recreate && digest === digestWhileLinked);
  if (!isConfirmed) return { kind: 'failed', stage: 'plan', reason: 'stale', plan };
  if (plan.blocked) return { kind: 'failed', stage: 'plan', reason: 'blocked', plan };

  const run: Run = {
    ...prepared,
    request,
    tell(stage, done, total) {
      try {
        onProgress({ assistantId, stage, done, total });
      } catch (error) {
        log(`progress listener failed (${describeError(error)})`);
      }
    },
    skills: [],
    materials: [],
    nodes: new Map(),
  };
  let stage: UploadStage = 'skills';
  try {
    let outcome = await publishSkills(options, run);
    if (!outcome) {
      stage = 'materials';
      outcome = await copyMaterials(options, run);
    }
    if (!outcome) {
      stage = 'assistant';
      const written = await writeAssistant(options, run);
      if ('created' in written) {
        const { workspaceAssistantId: id, created } = written;
        const how = created ? 'created' : 'updated';
        log(`uploaded assistant=${assistantId} to workspace assistant ${id} (${how})`);
        void refreshWorkspace();
        return { kind: 'ok', ...written };
      }
      outcome = written;
    }
    log(`run — stage=${stage} assistant=${assistantId} reason=${outcome.reason}`);
    if (outcome.reason === 'forbidden') void refreshWorkspace();
    return { kind: 'failed', stage, ...outcome };
  } catch (error) {
    log(`run — stage=${stage} assistant=${assistantId} (${describeError(error)})`);
    return { kind: 'failed', stage, reason: 'failed' };
  }
}

async function publishSkills(
  { publish, links, log }: UploadRunOptions,
  run: Run,
): Promise<StageFailure | undefined> {
  const { plan, sources, request, tell } = run;
  const items = plan.items.filter((item) => item.category === 'skill');
  const ids: string[] = [];
  const taken: string[] = [];
  const published: string[] = [];
  tell('skills', 0, items.length);
  for (const [index, item] of items.entries()) {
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
      if (typeof outcome === 'string') {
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
  run.skills = ids;
  const [first] = taken;
  if (first === undefined) return undefined;
  const reference = { kind: 'skill', id: first };
  return { reason: 'skill-name-taken', reference, skills: { taken, published } };
}

async function copyMaterials(
  options: UploadRunOptions,
  run: Run,
): Promise<StageFailure | undefined> {
  const { links } = options;
  const { plan, record, facts, nodes, tell } = run;
  const { assistantId, workspace: slug } = plan;
  const toSend: MaterialToSend[] = [];
  for (const material of record.materials) {
    if (material.source === 'team-space') continue;
    const survey = facts.surveys.get(materialKey(material));
    if (survey?.kind !== 'files') return { reason: 'blocked' };
    toSend.push({ material, name: survey.name, files: survey.files });
  }

  const total = toSend.reduce((sum, { files }) => sum + files.length, 0);
  let done = 0;
  tell('materials', done, total);
  if (toSend.length > 0) {
    let link = run.link;
    const failure = await sendMaterials(toSend, {
      spaces: options.materials,
      assistantName: record.name,
      link,
      others: await othersMaterials(options, run),
      onFileSent: () => tell('materials', ++done, total),
      async onSent(key, nodeId) {
        nodes.set(key, nodeId);
        // A later failure loses nothing of what is there already.
        if (!link) return;
        link = { ...link, materials: new Map(link.materials).set(key, nodeId) };
        await links.put(slug, assistantId, link);
      },
    });
    if (failure) return failure;
  }

  const materials: AssistantMaterial[] = [];
  for (const material of record.materials) {
    const { source, kind, ref, purpose } = material;
    const nodeId = source === 'team-space' ? ref : nodes.get(materialKey(material));
    if (nodeId === undefined) return { reason: 'blocked' };
    materials.push({ kind, nodeId, purpose });
  }
  run.materials = materials;
  tell('materials', total, total);
  return undefined;
}

/** Nothing when the list of the workspace's assistants cannot be had now. */
async function othersMaterials(
  { links, refreshWorkspace, readWorkspaceAssistants }: UploadRunOptions,
  { plan, link }: Run,
): Promise<ReadonlySet<string> | undefined> {
  const refreshed = await refreshWorkspace();
  const read = await readWorkspaceAssistants();
  if (refreshed.kind !== 'updated' || read.kind !== 'present') return undefined;
  const own = link && toWorkspaceAssistantId(link.workspaceAssistantId);
  const shared = read.cache.assistants.filter(({ id }) => id !== own);
  const others = await links.others(plan.workspace, plan.assistantId);
  return new Set([
    ...others.flatMap(({ materials }) => [...materials.values()]),
    ...shared.flatMap(({ materials }) => materials.map(({ ref }) => ref)),
  ]);
}

async function writeAssistant(
  options: UploadRunOptions,
  run: Run,
): Promise<WrittenAssistant | StageFailure> {
  const { client, links, session } = options;
  const { plan, record, link, request, tell } = run;
  const { workspace: slug, assistantId, items } = plan;
  const { name, description, instructions, connectorIds } = record;
  const { skills, materials } = run;
  const fields = { name, description, instructions, connectorIds, skills, materials };
  tell('assistant', 0, 1);

  const isGone = items.some(({ reason }) => reason === 'recreate');
  const isNew = !link || request.recreate || isGone;
  let target: WriteTarget | undefined;
  if (!isNew) {
    const { workspaceAssistantId: id, contentUpdatedAt } = link;
    if (contentUpdatedAt === null && !request.force) return inferConflict(client, id, fields);
    target = { id, expectedUpdatedAt: contentUpdatedAt };
  } else {
    const pending = await links.pendingCreate(slug, assistantId);
    const userId = signedInUserId(session);
    if (pending && userId) {
      const others = await links.others(slug, assistantId);
      const known = new Set(others.map((other) => other.workspaceAssistantId));
      const found = await lostCreate(client, pending, userId, known);
      if (found.kind === 'failed') return { reason: found.reason };
      if (found.kind === 'found') target = found.target;
    }
    if (!target) await links.setPendingCreate(slug, assistantId, { name, at: Date.now() });
  }

  const written = await client.write(
    fields,
    target && { ...target, ...(request.force && { expectedUpdatedAt: null }) },
  );
  if (written.kind !== 'ok') {
    if (!target && REFUSED.includes(written.kind)) await links.setPendingCreate(slug, assistantId);
    if (written.kind === 'invalid-reference' && written.reference.kind === 'skill') {
      // If it came from here, it is published again the next time.
      await links.forgetPublishedSkill(slug, written.reference.id);
    }
    const { kind: reason, ...details } = written;
    return { reason, ...details };
  }
  const { id: workspaceAssistantId, contentUpdatedAt } = written;
  await links.put(slug, assistantId, {
    ...{ workspaceAssistantId, contentUpdatedAt, materials: run.nodes, uploadedAt: Date.now() },
  });
  if (isNew) await links.setPendingCreate(slug, assistantId);
  tell('assistant', 1, 1);
  return { workspaceAssistantId, created: isNew };
}

/** Answers that leave no doubt: nothing was created. */
const REFUSED: readonly AssistantWriteResult['kind'][] = [
  'forbidden',
  'profile-incomplete',
  'invalid-reference',
];

/** Nobody knows which version this computer has last seen, so what differs may be a colleague's. */
async function inferConflict(
  client: AssistantsWriteClient,
  id: string,
  fields: AssistantFields,
): Promise<StageFailure> {
  const read = await client.read(id);
  if (read.kind !== 'ok') return { reason: read.kind === 'gone' ? 'assistant-gone' : read.kind };
  const { assistant } = read;
  return {
    reason: 'assistant-changed',
    conflict: {
      changedFields: changedFieldsOf(assistant, fields),
      updatedBy: assistant.contentUpdatedBy,
      updatedAt: assistant.contentUpdatedAt,
      unverified: true,
    },
  };
}
