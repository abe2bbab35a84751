import { describeError } from '../../common/errors.ts';
import { toWorkspaceAssistantId } from '../assistants/records.ts';
import type { SkillMarketClient } from '../market/client.ts';
import { writeAssistant } from './assistant-stage.ts';
import type { SkillCategory } from './categories.ts';
import type { UploadLinks } from './links.ts';
import { copyMaterials } from './materials-stage.ts';
import { type PreparedUpload, prepareUpload, type UploadPlannerOptions } from './plan.ts';
import type { SkillPublisher } from './publish.ts';
import type { StageFailure, UploadProgress, UploadRunResult, UploadStage } from './records.ts';
import type { UploadSpaces } from './send-materials.ts';
import { publishSkills } from './skills-stage.ts';
import type { AssistantsWriteClient } from './write-client.ts';

export interface UploadRunRequest {
  readonly assistantId: string;
  /** Digest of the plan that the user has confirmed. */
  readonly digest: string;
  /** True to overwrite changes of colleagues. */
  readonly force: boolean;
  /** Version in the workspace that the user has agreed to overwrite. Any version if undefined. */
  readonly overwrittenVersion?: string | null | undefined;
  /** True to create a new assistant in the workspace, although there was one. */
  readonly recreate: boolean;
  /** Categories that the user has chosen, by skill name. */
  readonly skillCategories: ReadonlyMap<string, SkillCategory>;
}

export interface UploadRunOptions extends UploadPlannerOptions {
  readonly client: AssistantsWriteClient;
  readonly links: UploadLinks;
  readonly materials: UploadSpaces;
  readonly publish: SkillPublisher;
  readonly market: Pick<SkillMarketClient, 'detail'>;
}

/** Data that all stages of an upload share. */
export interface AssistantUploadRun extends PreparedUpload {
  readonly request: UploadRunRequest;
  readonly reportProgress: (stage: UploadStage, done: number, total: number) => void;
}

/** Carries out the plan that the user has confirmed, unless something has changed since. */
export async function runAssistantUpload(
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

  const run: AssistantUploadRun = {
    ...prepared,
    request,
    reportProgress(stage, done, total) {
      try {
        onProgress({ assistantId, stage, done, total });
      } catch (error) {
        log(`progress listener failed (${describeError(error)})`);
      }
    },
  };
  let stage: UploadStage = 'skills';

  function failed(failure: StageFailure): UploadRunResult {
    log(`run — stage=${stage} assistant=${assistantId} reason=${failure.reason}`);
    if (failure.reason === 'forbidden') void refreshWorkspace();
    return { kind: 'failed', stage, ...failure };
  }

  try {
    const skills = await publishSkills(options, run);
    if ('reason' in skills) return failed(skills);
    stage = 'materials';
    const copied = await copyMaterials(options, run);
    if ('reason' in copied) return failed(copied);
    stage = 'assistant';
    const written = await writeAssistant(options, run, { ...copied, skills });
    if ('reason' in written) return failed(written);
    const { workspaceAssistantId: id, created } = written;
    const outcome = created ? 'created' : 'updated';
    log(`uploaded assistant=${assistantId} to workspace assistant ${id} (${outcome})`);
    const refreshed = await refreshWorkspace();
    const dropped =
      refreshed.kind === 'updated' && refreshed.dropped.get(toWorkspaceAssistantId(id));
    return dropped ? failed({ reason: 'not-listed', dropped }) : { kind: 'ok', ...written };
  } catch (error) {
    log(`run — stage=${stage} assistant=${assistantId} (${describeError(error)})`);
    return { kind: 'failed', stage, reason: 'failed' };
  }
}
