import { signedInUserId } from '../../account/index.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import type {
  AssistantDetail,
  AssistantReadFailure,
  AssistantWriteTarget,
} from './write-client.ts';

type LostCreate =
  | { readonly kind: 'found'; readonly target: AssistantWriteTarget }
  | { readonly kind: 'none' }
  | { readonly kind: 'failed'; readonly reason: AssistantReadFailure };

/** Maximum difference between the clocks of this computer and the server. */
const CLOCK_SKEW_MS = 5 * 60_000;

/** Looks for an assistant that an earlier upload has created without getting the response. */
export async function lostCreate(
  { client, links, session }: Pick<UploadRunOptions, 'client' | 'links' | 'session'>,
  { plan: { workspace: slug, assistantId } }: Pick<AssistantUploadRun, 'plan'>,
): Promise<LostCreate> {
  const pending = await links.pendingCreate(slug, assistantId);
  const userId = signedInUserId(session);
  if (!pending || !userId) return { kind: 'none' };
  const { name, at } = pending;
  // Assistants in the workspace that belong to the user's other assistants are skipped below.
  const others = await links.linksOfOthers(slug, assistantId);
  const linkedIds = new Set(others.map(({ workspaceAssistantId }) => workspaceAssistantId));
  const list = await client.list();
  if (list.kind !== 'ok') return { kind: 'failed', reason: list.kind };
  let latest: AssistantDetail | undefined;
  let latestAt = at - CLOCK_SKEW_MS;
  for (const { id } of list.assistants.filter((entry) => entry.name === name)) {
    if (linkedIds.has(id)) continue;
    const read = await client.read(id);
    if (read.kind === 'gone') continue;
    if (read.kind !== 'ok') return { kind: 'failed', reason: read.kind };
    const { assistant } = read;
    const createdAt = Date.parse(assistant.createdAt ?? '');
    const isLater = latest ? createdAt > latestAt : createdAt >= latestAt;
    if (assistant.lastUploadedBy?.id !== userId || !isLater) continue;
    latest = assistant;
    latestAt = createdAt;
  }
  if (!latest) return { kind: 'none' };
  const { id, contentUpdatedAt: expectedUpdatedAt } = latest;
  return { kind: 'found', target: { id, expectedUpdatedAt } };
}
