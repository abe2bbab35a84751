import { isRecord, nonEmptyText, parseJsonObject } from '../../common/records.ts';
import type { CloudSpaceFocus } from '../records.ts';

/** A part of the cloud space that can be refreshed on its own. */
export type RefreshTarget =
  | { readonly kind: 'overview' | 'attention' }
  | { readonly kind: 'messages'; readonly channelId: string }
  | { readonly kind: 'thread'; readonly rootId: string };

/** Returns undefined for an unknown or invalid notice. */
export function refreshTargetOf(notice: string): RefreshTarget | undefined {
  const { scene, scope } = parseJsonObject(notice) ?? {};
  const { channelId, messageId } = isRecord(scope) ? scope : {};
  switch (scene) {
    case 'workspace.bootstrap':
    case 'channel.directory':
    case 'members':
    case 'agents':
      return { kind: 'overview' };
    case 'attention':
      return { kind: 'attention' };
    case 'channel.messages': {
      const id = nonEmptyText(channelId);
      return id === undefined ? undefined : { kind: 'messages', channelId: id };
    }
    case 'thread': {
      const id = nonEmptyText(messageId);
      return id === undefined ? undefined : { kind: 'thread', rootId: id };
    }
    default:
      return undefined;
  }
}

/** Returns everything that must be kept up to date while the page has this focus. */
export function targetsOnScreen(focus: CloudSpaceFocus): readonly RefreshTarget[] {
  if (!focus) return [{ kind: 'attention' }];
  const { channelId, threadRootId } = focus;
  return [
    { kind: 'attention' },
    { kind: 'overview' },
    ...(channelId === null ? [] : [{ kind: 'messages', channelId } as const]),
    ...(threadRootId === undefined ? [] : [{ kind: 'thread', rootId: threadRootId } as const]),
  ];
}

export const refreshTargetKey = (target: RefreshTarget): string =>
  JSON.stringify(Object.values(target));
