import { type SessionManager, signedInState } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { sha256Of } from '../../common/sha256.ts';
import type { WorkspaceAssistantsRead } from '../assistants/cache-file.ts';
import { isPlivexId } from '../assistants/records.ts';
import type { WorkspaceAssistantsRefresh } from '../assistants/service.ts';
import {
  type PublishedSkill,
  type SentFiles,
  type UploadLink,
  type UploadLinks,
  UploadLinksUnreadableError,
} from './links.ts';
import {
  classifyInstructions,
  classifyMaterials,
  classifySkill,
  classifyTarget,
  type LinkedAssistantState,
} from './plan-items.ts';
import type { FileTotals, PlanFailure, UploadPlan, UploadPlanItem } from './records.ts';
import type { SkillSource, SkillSources } from './skill-sources.ts';
import {
  type HarnessRecordReader,
  parseUploadSourceRecord,
  type UploadSourceRecord,
} from './source-record.ts';
import { type MaterialFacts, type SurveySpaces, surveyMaterials } from './survey.ts';
import type { AssistantsWriteClient } from './write-client.ts';

/** A plan with the data that it was made from. A run uses the same data. */
export interface PreparedUpload {
  readonly kind: 'ok';
  readonly plan: UploadPlan;
  /**
   * Digest that the plan would have if the assistant had not been deleted from the workspace. The
   * user may have seen that plan.
   */
  readonly digestWhileLinked: string | undefined;
  readonly record: UploadSourceRecord;
  readonly sources: ReadonlyMap<string, SkillSource>;
  readonly link: UploadLink | undefined;
  readonly facts: MaterialFacts;
  /** Check before each step, so that nothing is sent to the workspace of the next user. */
  readonly isStillSignedIn: () => boolean;
}

export type Preparation =
  PreparedUpload | { readonly kind: 'unavailable'; readonly reason: PlanFailure };

export interface UploadPlannerOptions {
  readonly readRecord: HarnessRecordReader;
  readonly skills: SkillSources;
  readonly links: Pick<UploadLinks, 'get' | 'materials' | 'sentFiles' | 'publishedSkills'>;
  readonly client: Pick<AssistantsWriteClient, 'read'>;
  readonly materials: SurveySpaces;
  readonly session: Pick<SessionManager, 'getState'>;
  readonly isOnline: () => boolean;
  readonly refreshWorkspace: () => Promise<WorkspaceAssistantsRefresh>;
  readonly readWorkspaceAssistants: () => Promise<WorkspaceAssistantsRead>;
  readonly log: Log;
}

/** Makes the plan for an upload. Rejects if a file that it needs cannot be read. */
export async function prepareUpload(
  options: UploadPlannerOptions,
  assistantId: string,
): Promise<Preparation> {
  const { readRecord, skills, links, client, materials, session, log } = options;
  const failed = (reason: PlanFailure, stage?: string, detail?: string): Preparation => {
    if (stage) log(`plan — stage=${stage} assistant=${assistantId} ${detail}`);
    return { kind: 'unavailable', reason };
  };
  if (!isPlivexId(assistantId)) return failed('not-found');
  if (!options.isOnline()) return failed('offline');
  const state = signedInState(session);
  if (!state?.workspaceSlug) return failed('signed-out');
  const { workspaceSlug: slug, signal } = state;
  const userId = state.user?.id ?? null;
  const isStillSignedIn = () => !signal.aborted;
  let read = await options.readWorkspaceAssistants();
  if (read.kind === 'absent') {
    // The user has just signed in, and the list is not loaded yet.
    await options.refreshWorkspace();
    read = await options.readWorkspaceAssistants();
  }
  if (!mayUpload(read, slug, userId)) {
    return failed('forbidden', 'permission', 'canUpload is not set for this workspace');
  }
  const found = await readRecord(assistantId);
  if (found.kind === 'not-found') return failed('not-found');
  if (found.kind === 'unavailable') {
    return failed('unavailable', 'read-record', `(${found.message})`);
  }
  const record = parseUploadSourceRecord(found.assistant);
  if (record?.id !== assistantId) {
    const problem = 'the Host answered a record this version does not read';
    return failed('unavailable', 'read-record', problem);
  }

  let link: UploadLink | undefined;
  let sent: ReadonlyMap<string, string>;
  let sentFiles: SentFiles;
  let published: ReadonlyMap<string, PublishedSkill>;
  try {
    [link, sent, sentFiles, published] = await Promise.all([
      links.get(slug, assistantId),
      links.materials(slug, assistantId),
      links.sentFiles(slug),
      links.publishedSkills(slug),
    ]);
  } catch (error) {
    if (!(error instanceof UploadLinksUnreadableError)) throw error;
    return failed('links-unreadable', 'links', `(${describeError(error)})`);
  }
  const [sources, facts, linked] = await Promise.all([
    skills.resolve(record.skillNames, record.builtinSkillNames),
    surveyMaterials(record.materials, materials, { link, sent, sentFiles }, log),
    link && client.read(link.workspaceAssistantId),
  ]);
  const build = (assistant: LinkedAssistantState) =>
    buildUploadPlan({ record, slug, sources, published, link, sent, facts, linked: assistant });
  const gone = linked?.kind === 'gone';
  const plan = build({ gone, name: linked?.kind === 'ok' ? linked.assistant.name : undefined });
  const digestWhileLinked = gone ? build({ gone: false }).digest : undefined;
  return { kind: 'ok', plan, digestWhileLinked, record, sources, link, facts, isStillSignedIn };
}

/**
 * Checks whether the user may upload to this workspace. If the saved list does not tell, the upload
 * goes on, and the server decides.
 */
function mayUpload(read: WorkspaceAssistantsRead, slug: string, userId: string | null): boolean {
  if (read.kind !== 'present') return read.kind === 'unreadable';
  const { cache } = read;
  const isOtherList = cache.slug !== slug || (userId !== null && cache.userId !== userId);
  return isOtherList || cache.canUpload === true;
}

function buildUploadPlan({
  record,
  slug,
  sources,
  published,
  link,
  sent,
  facts,
  linked,
}: {
  readonly record: UploadSourceRecord;
  readonly slug: string;
  readonly sources: ReadonlyMap<string, SkillSource>;
  readonly published: ReadonlyMap<string, PublishedSkill>;
  readonly link: UploadLink | undefined;
  readonly sent: ReadonlyMap<string, string>;
  readonly facts: MaterialFacts;
  readonly linked: LinkedAssistantState;
}): UploadPlan {
  const items = [
    classifyTarget(record, link, linked),
    ...record.skillNames.map((name) => classifySkill(name, sources.get(name), published.get(name))),
    ...classifyMaterials(record.materials, facts, sent),
    ...classifyInstructions(record),
  ];
  const materialRevisions = [...facts.revisions];
  return {
    assistantId: record.id,
    assistantName: record.name,
    workspace: slug,
    items,
    blocked: items.some(({ status }) => status === 'block'),
    totals: totalsOf(items),
    digest: sha256Of(JSON.stringify({ workspace: slug, record, items, materialRevisions })),
  };
}

function totalsOf(items: readonly UploadPlanItem[]): FileTotals {
  const sent = items.flatMap((item): readonly FileTotals[] => {
    if (item.status === 'block' || !('fileCount' in item)) return [];
    const { fileCount = 0, byteSize = 0 } = item;
    if (item.category !== 'material') return [{ fileCount, byteSize }];
    const { sendFileCount = fileCount, sendByteSize = byteSize } = item;
    return [{ fileCount: sendFileCount, byteSize: sendByteSize }];
  });
  return {
    fileCount: sent.reduce((sum, { fileCount }) => sum + fileCount, 0),
    byteSize: sent.reduce((sum, { byteSize }) => sum + byteSize, 0),
  };
}
