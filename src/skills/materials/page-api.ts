import { pageRequest } from '../../common/page-channel.ts';
import type { MaterialKind } from '../assistants/records.ts';
import type { MaterialSyncEntry, MaterialSyncItem } from './records.ts';

/** A path that the user has picked, with a signature that the harness checks. */
export interface PickedMaterial {
  readonly kind: MaterialKind;
  readonly path: string;
  readonly proof: string;
}

export interface MaterialPickResult {
  readonly picked: readonly PickedMaterial[];
  readonly errorCode?: 'too_many_materials';
}

export const assistantMaterialRequests = {
  pick: pageRequest<[kind: MaterialKind], MaterialPickResult>(
    'assistant-materials:pick',
    'main-window',
    1,
  ),
  sync: pageRequest<
    [items: readonly MaterialSyncItem[]],
    { readonly entries: readonly MaterialSyncEntry[] }
  >('assistant-materials:sync', 'main-window', 1),
} as const;
