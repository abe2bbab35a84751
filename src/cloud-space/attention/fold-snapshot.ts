import { attentionTotal } from '../parse-responses.ts';
import type { AttentionItem, AttentionSnapshot, AttentionState } from '../records.ts';

/**
 * Computes the unread reminders after a change, from the server's new counts and the reminders that
 * are already loaded. Unless `complete`, some unread reminders are missing and must be fetched.
 */
export function foldAttentionSnapshot(
  previous: AttentionState | null,
  snapshot: AttentionSnapshot,
  justRead: readonly string[] = [],
): { readonly attention: AttentionState; readonly complete: boolean } {
  const roots = new Set(snapshot.rootMessageIds);
  const threads = new Set(
    Object.entries(snapshot.threadRootIdsByChannel).flatMap(([channelId, ids]) =>
      ids.map((id) => threadKey(channelId, id)),
    ),
  );
  const read = new Set(justRead);
  const threadOf = ({ channelId, message }: AttentionItem) =>
    message.parentId === null ? undefined : threadKey(channelId, message.parentId);

  const unread = (previous?.unread ?? []).filter((item) => {
    const thread = threadOf(item);
    const counts = thread === undefined ? roots.has(item.messageId) : threads.has(thread);
    return counts && !read.has(item.messageId);
  });
  const explained = new Set(unread.map((item) => threadOf(item) ?? item.messageId));
  return {
    attention: { ...snapshot, total: attentionTotal(snapshot), unread },
    complete: [...roots, ...threads].every((key) => explained.has(key)),
  };
}

const threadKey = (channelId: string, rootId: string) => JSON.stringify([channelId, rootId]);
