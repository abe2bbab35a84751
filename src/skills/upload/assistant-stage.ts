import type { UploadLink } from './links.ts';
import { contentHashOf, findLostCreate } from './lost-create.ts';
import type { CopiedMaterials } from './materials-stage.ts';
import type { StageFailure, WrittenAssistant } from './records.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import {
  type AssistantFields,
  type AssistantsWriteClient,
  type AssistantWriteResult,
  changedFieldsOf,
  hashOfFields,
} from './write-client.ts';

/** Creates or updates the assistant in the workspace. */
export async function writeAssistant(
  options: UploadRunOptions,
  run: AssistantUploadRun,
  { skills, materials, nodes }: CopiedMaterials & { readonly skills: readonly string[] },
): Promise<WrittenAssistant | StageFailure> {
  const { links } = options;
  const { plan, record, request, reportProgress } = run;
  const { workspace: slug, assistantId, items } = plan;
  const { name, description, instructions, connectorIds } = record;
  const fields = { name, description, instructions, connectorIds, skills, materials };
  reportProgress('assistant', 0, 1);

  const isGone = items.some(({ reason }) => reason === 'recreate');
  const isNew = !run.link || request.recreate || isGone;
  let link = isNew ? undefined : run.link;
  if (isNew) {
    const lost = await findLostCreate(options, run, fields);
    if (lost.kind === 'failed') return { reason: lost.reason };
    if (lost.kind === 'found') {
      const { id, contentUpdatedAt } = lost.assistant;
      link = {
        workspaceAssistantId: id,
        contentUpdatedAt: lost.isChanged ? null : contentUpdatedAt,
        materials: nodes,
        uploadedAt: Date.now(),
      };
    } else {
      const { existingIds } = lost;
      const pending = { name, contentHash: contentHashOf(fields), existingIds };
      await links.setPendingCreate(slug, assistantId, pending);
    }
  }

  const written = link
    ? await update(options, run, { ...link, materials: nodes }, fields)
    : await create(options, run, fields);
  if (written.kind !== 'ok') {
    if (written.kind === 'invalid-reference' && written.reference.kind === 'skill') {
      await forgetDeletedSkills(options, slug, skills, written.reference.id);
    }
    const { kind: reason, ...details } = written;
    return { reason, ...details };
  }
  const { id: workspaceAssistantId, contentUpdatedAt } = written;
  const uploadedAt = Date.now();
  const uploaded = { workspaceAssistantId, contentUpdatedAt, materials: nodes, uploadedAt };
  await links.put(slug, assistantId, uploaded);
  reportProgress('assistant', 1, 1);
  return { workspaceAssistantId, created: isNew };
}

async function create(
  { client, links }: UploadRunOptions,
  { plan, isStillSignedIn }: AssistantUploadRun,
  fields: AssistantFields,
): Promise<AssistantWriteResult> {
  if (!isStillSignedIn()) return { kind: 'signed-out' };
  const written = await client.write(fields);
  if (REFUSED.includes(written.kind)) {
    await links.setPendingCreate(plan.workspace, plan.assistantId);
  }
  return written;
}

/** Updates the linked assistant, unless a colleague has made changes that the user has not seen. */
async function update(
  { client, links }: UploadRunOptions,
  { plan, request, isStillSignedIn }: AssistantUploadRun,
  link: UploadLink,
  fields: AssistantFields,
): Promise<AssistantWriteResult> {
  const { workspaceAssistantId: id, contentUpdatedAt, unconfirmedHash } = link;
  const { force, overwrittenVersion } = request;
  if (force ? overwrittenVersion !== undefined : contentUpdatedAt === null) {
    const present = await inferConflict(client, id, fields);
    const isAgreed =
      force &&
      present.kind === 'assistant-changed' &&
      present.conflict.updatedAt === overwrittenVersion;
    if (!isAgreed) return present;
  }
  // Saved before the response, which may be lost.
  const sent = { ...link, unconfirmedHash: hashOfFields(fields) };
  await links.put(plan.workspace, plan.assistantId, sent);
  if (!isStillSignedIn()) return { kind: 'signed-out' };
  const written = await client.write(fields, {
    id,
    expectedUpdatedAt: force ? null : contentUpdatedAt,
  });
  if (written.kind !== 'assistant-changed') return written;
  // It is no conflict if an earlier upload has made the change, and its response was lost.
  const read = await client.read(id);
  if (read.kind !== 'ok') return written;
  const { assistant } = read;
  if (changedFieldsOf(assistant, fields).length === 0) return { kind: 'ok', ...assistant };
  if (hashOfFields(assistant) !== unconfirmedHash) return written;
  return client.write(fields, { id, expectedUpdatedAt: assistant.contentUpdatedAt });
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

/** Compares the contents, because the server cannot: every difference may be a colleague's change. */
async function inferConflict(
  client: AssistantsWriteClient,
  id: string,
  fields: AssistantFields,
): Promise<AssistantWriteResult> {
  const read = await client.read(id);
  if (read.kind !== 'ok') return { kind: read.kind === 'gone' ? 'assistant-gone' : read.kind };
  const { assistant } = read;
  return {
    kind: 'assistant-changed',
    conflict: {
      changedFields: changedFieldsOf(assistant, fields),
      updatedBy: assistant.contentUpdatedBy,
      updatedAt: assistant.contentUpdatedAt,
      unverified: true,
    },
  };
}
