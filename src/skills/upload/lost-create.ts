import { signedInUserId } from '../../account/index.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import {
  type AssistantDetail,
  type AssistantFields,
  type AssistantReadFailure,
  hashOfFields,
} from './write-client.ts';

type LostCreate =
  | {
      readonly kind: 'found';
      readonly assistant: AssistantDetail;
      /** True if it was changed since the upload. */
      readonly isChanged: boolean;
    }
  /** `existingIds` has the ids of all assistants in the workspace. */
  | { readonly kind: 'none'; readonly existingIds: readonly string[] }
  | { readonly kind: 'failed'; readonly reason: AssistantReadFailure };

/** Returns a hash of all fields except the name, which colleagues may change on its own. */
export function contentHashOf(fields: AssistantFields): string {
  return hashOfFields({ ...fields, name: '' });
}

/** Looks for the assistant that an earlier upload has created without getting the response. */
export async function findLostCreate(
  { client, links, session }: Pick<UploadRunOptions, 'client' | 'links' | 'session'>,
  { plan: { workspace: slug, assistantId } }: Pick<AssistantUploadRun, 'plan'>,
  fields: AssistantFields,
): Promise<LostCreate> {
  const list = await client.list();
  if (list.kind !== 'ok') return { kind: 'failed', reason: list.kind };
  const none = { kind: 'none', existingIds: list.assistants.map(({ id }) => id) } as const;
  const pending = await links.pendingCreate(slug, assistantId);
  const userId = signedInUserId(session);
  if (!pending || !userId) return none;

  const { name: sentName, contentHash = contentHashOf(fields), existingIds, foundId } = pending;
  const others = await links.linksOfOthers(slug, assistantId);
  const linkedIds = new Set(others.map(({ workspaceAssistantId }) => workspaceAssistantId));
  const ownMaterials = new Set((await links.materials(slug, assistantId)).values());
  let changed: AssistantDetail | undefined;
  for (const { id, name } of list.assistants) {
    const isNew = existingIds ? !existingIds.includes(id) : name === sentName;
    if (!isNew || linkedIds.has(id)) continue;
    const read = await client.read(id);
    if (read.kind === 'gone') continue;
    if (read.kind !== 'ok') return { kind: 'failed', reason: read.kind };
    const { assistant } = read;
    if (assistant.lastUploadedBy?.id !== userId) continue;
    const hasName = assistant.name === sentName;
    const hasContent = contentHashOf(assistant) === contentHash;
    if (hasName && hasContent) return { kind: 'found', assistant, isChanged: false };
    // Otherwise, it is another assistant, made on the user's second computer.
    const isByColleague = assistant.contentUpdatedBy?.id !== userId;
    const isSimilar =
      (isByColleague && (hasName || hasContent)) ||
      assistant.materials.some(({ nodeId }) => ownMaterials.has(nodeId));
    if (foundId === undefined ? isSimilar : id === foundId) changed ??= assistant;
  }
  if (!changed) return none;
  // Colleagues can change it further until nothing is left of what was sent.
  await links.setPendingCreate(slug, assistantId, { ...pending, foundId: changed.id });
  return { kind: 'found', assistant: changed, isChanged: true };
}
