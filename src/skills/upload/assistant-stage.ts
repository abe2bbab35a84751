import type { UploadLink } from './links.ts';
import { findLostCreate } from './lost-create.ts';
import type { CopiedMaterials } from './materials-stage.ts';
import type { StageFailure, WrittenAssistant } from './records.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import {
  type AssistantDetail,
  type AssistantFields,
  type AssistantsWriteClient,
  type AssistantWriteResult,
  type AssistantWriteTarget,
  changedFieldsOf,
  contentHashOf,
} from './write-client.ts';

/** Creates or updates the assistant in the workspace. */
export async function writeAssistant(
  options: UploadRunOptions,
  run: AssistantUploadRun,
  { skills, materials, nodes }: CopiedMaterials & { readonly skills: readonly string[] },
): Promise<WrittenAssistant | StageFailure> {
  const { client, links } = options;
  const { plan, record, link, request, reportProgress } = run;
  const { workspace: slug, assistantId, items } = plan;
  const { name, description, instructions, connectorIds } = record;
  const fields = { name, description, instructions, connectorIds, skills, materials };
  reportProgress('assistant', 0, 1);

  const isGone = items.some(({ reason }) => reason === 'recreate');
  const isNew = !link || request.recreate || isGone;
  let target: AssistantWriteTarget | undefined;
  if (!isNew) {
    const { workspaceAssistantId: id, contentUpdatedAt } = link;
    if (contentUpdatedAt === null && !request.force) return inferConflict(client, id, fields);
    target = { id, expectedUpdatedAt: contentUpdatedAt };
  } else {
    const lost = await findLostCreate(options, run, fields);
    if (lost.kind === 'failed') return { reason: lost.reason };
    if (lost.kind === 'found') {
      const { id, contentUpdatedAt } = lost.assistant;
      if (lost.isChanged && !request.force) return inferConflict(client, id, fields);
      target = { id, expectedUpdatedAt: contentUpdatedAt };
      // Saved before the update, whose response may be lost as well.
      await links.put(slug, assistantId, linkTo({ id, contentUpdatedAt }, nodes));
    } else {
      const { existingIds } = lost;
      const pending = { name, contentHash: contentHashOf(fields), existingIds };
      await links.setPendingCreate(slug, assistantId, pending);
    }
  }

  if (!run.isStillSignedIn()) return { reason: 'signed-out' };
  let written = await client.write(
    fields,
    target && { ...target, ...(request.force && { expectedUpdatedAt: null }) },
  );
  if (written.kind === 'assistant-changed' && target) {
    // If the contents are equal, the change is our own: the response to an earlier upload was lost.
    const read = await client.read(target.id);
    const isUploaded = read.kind === 'ok' && changedFieldsOf(read.assistant, fields).length === 0;
    if (isUploaded) written = { kind: 'ok', ...read.assistant };
  }
  if (written.kind !== 'ok') {
    if (!target && REFUSED.includes(written.kind)) await links.setPendingCreate(slug, assistantId);
    if (written.kind === 'invalid-reference' && written.reference.kind === 'skill') {
      await forgetDeletedSkills(options, slug, skills, written.reference.id);
    }
    const { kind: reason, ...details } = written;
    return { reason, ...details };
  }
  await links.put(slug, assistantId, linkTo(written, nodes));
  reportProgress('assistant', 1, 1);
  return { workspaceAssistantId: written.id, created: isNew };
}

function linkTo(
  { id, contentUpdatedAt }: Pick<AssistantDetail, 'id' | 'contentUpdatedAt'>,
  materials: UploadLink['materials'],
): UploadLink {
  return { workspaceAssistantId: id, contentUpdatedAt, materials, uploadedAt: Date.now() };
}

/**
 * Forgets skills that were deleted from the market, so that the next upload publishes them again.
 * The server names only the first one.
 */
async function forgetDeletedSkills(
  { market, links }: UploadRunOptions,
  slug: string,
  ids: readonly string[],
  named: string,
): Promise<void> {
  await Promise.all(
    ids.map(async (id) => {
      const isGone = id === named || (await market.detail(id)).kind === 'not-found';
      if (isGone) await links.forgetPublishedSkill(slug, id);
    }),
  );
}

/** Results that prove that nothing was created. */
const REFUSED: readonly AssistantWriteResult['kind'][] = [
  'forbidden',
  'profile-incomplete',
  'invalid-reference',
];

/** The last version is not known, so every difference may be a change of a colleague. */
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
