import type { UploadLink } from './links.ts';
import { contentHashOf, findLostCreate } from './lost-create.ts';
import type { CopiedMaterials } from './materials-stage.ts';
import type { StageFailure, WrittenAssistant } from './records.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import {
  type AssistantDetail,
  type AssistantFields,
  type AssistantReadFailure,
  type AssistantsWriteClient,
  type AssistantWriteResult,
  changedFieldsOf,
  hashOfFields,
} from './write-client.ts';

type Options = Pick<UploadRunOptions, 'client' | 'links' | 'session' | 'market'>;
type Run = Pick<
  AssistantUploadRun,
  'plan' | 'record' | 'link' | 'request' | 'reportProgress' | 'isStillSignedIn'
>;

/** Creates or updates the assistant in the workspace. */
export async function writeAssistant(
  services: Options,
  run: Run,
  { skills, materials, nodes }: CopiedMaterials & { readonly skills: readonly string[] },
): Promise<WrittenAssistant | StageFailure> {
  const { plan, record, request, reportProgress, isStillSignedIn } = run;
  const options = { ...services, client: whileSignedIn(services.client, isStillSignedIn) };
  const { links } = options;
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
    ? await update(options, run, link, fields)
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

/** Wraps the client, so that no request goes to another workspace after the user was moved there. */
function whileSignedIn(
  client: AssistantsWriteClient,
  isStillSignedIn: () => boolean,
): AssistantsWriteClient {
  const signedOut = { kind: 'signed-out' } as const;
  return {
    read: async (id) => (isStillSignedIn() ? client.read(id) : signedOut),
    list: async () => (isStillSignedIn() ? client.list() : signedOut),
    write: async (...request) => (isStillSignedIn() ? client.write(...request) : signedOut),
  };
}

async function create(
  { client, links }: Options,
  { plan }: Run,
  fields: AssistantFields,
): Promise<AssistantWriteResult> {
  const written = await client.write(fields);
  if (REFUSED.includes(written.kind)) {
    await links.setPendingCreate(plan.workspace, plan.assistantId);
  }
  return written;
}

/** Updates the linked assistant, unless a colleague has made changes that the user has not seen. */
async function update(
  { client, links }: Options,
  { plan, request }: Run,
  link: UploadLink,
  fields: AssistantFields,
): Promise<AssistantWriteResult> {
  const { workspaceAssistantId: id, contentUpdatedAt, unconfirmedHashes = [] } = link;
  const { force, overwrittenVersion = null } = request;
  if (!force && contentUpdatedAt === null) return inferConflict(client, id, fields);

  // Saved before the response, which may be lost. A removed material stays known until then: if the
  // user adds it again, the corrections of colleagues are still there.
  const sentHashes = new Set([...unconfirmedHashes, hashOfFields(fields)]);
  const materials = await links.materials(plan.workspace, plan.assistantId);
  const sent = { ...link, materials, unconfirmedHashes: [...sentHashes] };
  await links.put(plan.workspace, plan.assistantId, sent);
  const expectedUpdatedAt = force ? overwrittenVersion : contentUpdatedAt;
  const written = await client.write(fields, { id, expectedUpdatedAt });
  if (written.kind !== 'assistant-changed') return written;

  // It is no conflict if an earlier upload has made the change, and its response was lost.
  const read = await client.read(id);
  if (read.kind !== 'ok') return failureOfRead(read.kind);
  const { assistant } = read;
  if (changedFieldsOf(assistant, fields).length === 0) return { kind: 'ok', ...assistant };
  if (unconfirmedHashes.includes(hashOfFields(assistant))) {
    return client.write(fields, { id, expectedUpdatedAt: assistant.contentUpdatedAt });
  }
  // The server names only the changes since the version that the user has agreed to overwrite.
  return force ? conflictWith(assistant, fields) : written;
}

/**
 * Forgets skills that were deleted from the market, so that the next upload publishes them again.
 * The server names only the first one.
 */
async function forgetDeletedSkills(
  { market, links }: Options,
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

async function inferConflict(
  client: AssistantsWriteClient,
  id: string,
  fields: AssistantFields,
): Promise<AssistantWriteResult> {
  const read = await client.read(id);
  return read.kind === 'ok' ? conflictWith(read.assistant, fields) : failureOfRead(read.kind);
}

function failureOfRead(kind: AssistantReadFailure | 'gone'): AssistantWriteResult {
  return { kind: kind === 'gone' ? 'assistant-gone' : kind };
}

/** Compares the contents, because the server cannot: every difference may be a colleague's change. */
function conflictWith(assistant: AssistantDetail, fields: AssistantFields): AssistantWriteResult {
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
