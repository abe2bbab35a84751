import { signedInUserId } from '../../account/index.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import { type AssistantDetail, type AssistantReadFailure, hashOfFields } from './write-client.ts';

type LostCreate =
  | {
      readonly kind: 'found';
      readonly assistant: AssistantDetail;
      /** True if a colleague has changed it since the upload. */
      readonly isChanged: boolean;
    }
  | { readonly kind: 'none' }
  | { readonly kind: 'failed'; readonly reason: AssistantReadFailure };

/** Looks for the assistant that an earlier upload has created without getting the response. */
export async function lostCreate(
  { client, links, session }: Pick<UploadRunOptions, 'client' | 'links' | 'session'>,
  { plan: { workspace: slug, assistantId } }: Pick<AssistantUploadRun, 'plan'>,
): Promise<LostCreate> {
  const pending = await links.pendingCreate(slug, assistantId);
  const userId = signedInUserId(session);
  if (!pending || !userId) return { kind: 'none' };
  // Assistants in the workspace that belong to the user's other assistants are skipped below.
  const others = await links.linksOfOthers(slug, assistantId);
  const linkedIds = new Set(others.map(({ workspaceAssistantId }) => workspaceAssistantId));
  const list = await client.list();
  if (list.kind !== 'ok') return { kind: 'failed', reason: list.kind };
  let changed: AssistantDetail | undefined;
  for (const { id } of list.assistants.filter(({ name }) => name === pending.name)) {
    if (linkedIds.has(id)) continue;
    const read = await client.read(id);
    if (read.kind === 'gone') continue;
    if (read.kind !== 'ok') return { kind: 'failed', reason: read.kind };
    const { assistant } = read;
    if (assistant.lastUploadedBy?.id !== userId) continue;
    if (hashOfFields(assistant) === pending.sent)
      return { kind: 'found', assistant, isChanged: false };
    // With other content from the user, it is another assistant, made on a second computer.
    if (assistant.contentUpdatedBy?.id !== userId) changed = assistant;
  }
  return changed ? { kind: 'found', assistant: changed, isChanged: true } : { kind: 'none' };
}
