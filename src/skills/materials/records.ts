import { isOneOf, isRecord, isText, parseEach } from '../../common/records.ts';
import { MATERIAL_KINDS, type MaterialKind } from '../assistants/records.ts';

export const MATERIAL_SPACES = ['my-files', 'team-space'] as const;
export type MaterialSpaceName = (typeof MATERIAL_SPACES)[number];

/** A cloud file or folder that an assistant works from. */
export interface MaterialSyncItem {
  readonly source: MaterialSpaceName;
  readonly kind: MaterialKind;
  /** Id of the file or folder in its file space. */
  readonly ref: string;
}

export type MaterialFailure = 'not-found' | 'offline' | 'failed' | 'unconfigured' | 'too-large';

/** A file that could not be copied. Its path starts in the copied folder and uses "/". */
export interface FailedFile {
  readonly path: string;
  readonly reason: MaterialFailure;
}

export interface CopiedFile {
  readonly path: string;
  readonly size: number;
  /** True for an older version, if the current one could not be downloaded. */
  readonly stale?: true;
}

/** The copy of one material, with the files that are missing. */
export type SyncedCopy = (
  | { readonly path: string; readonly size: number }
  | { readonly path: string; readonly files: readonly CopiedFile[] }
) & {
  readonly failed?: readonly FailedFile[];
  /** Number of files beyond the limit for a folder, which were not copied. */
  readonly overLimit?: number;
  /** Hash of the copied files. */
  readonly revision?: string;
};

export type MaterialSyncState =
  | ({ readonly state: 'available' | 'stale' } & SyncedCopy)
  | {
      readonly state: 'unavailable';
      readonly reason: MaterialFailure;
      readonly failed?: readonly FailedFile[];
      readonly revision?: string;
    }
  | { readonly state: 'signed-out' };

export type MaterialSyncEntry = MaterialSyncItem & MaterialSyncState;

/** Larger files are never copied. */
export const MAX_SYNCED_FILE_BYTES = 100 * 1024 * 1024;
const MAX_SYNC_ITEMS = 20;
const MAX_REF_LENGTH = 200;

/** Parses a request of a page or the harness. Returns undefined if any entry is invalid. */
export function materialSyncItemsOf(value: unknown): readonly MaterialSyncItem[] | undefined {
  const items = parseEach(value, parseItem);
  return items && items.length <= MAX_SYNC_ITEMS ? items : undefined;
}

function parseItem(value: unknown): MaterialSyncItem | undefined {
  if (!isRecord(value)) return undefined;
  const { source, kind, ref } = value;
  if (!isOneOf(MATERIAL_SPACES, source) || !isOneOf(MATERIAL_KINDS, kind)) return undefined;
  if (!isText(ref) || ref === '' || ref.length > MAX_REF_LENGTH) return undefined;
  return { source, kind, ref };
}
