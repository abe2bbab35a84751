import { isOneOf, isRecord, isText, parseEach } from '../../common/records.ts';
import { MATERIAL_KINDS, type MaterialKind } from '../assistants/records.ts';

export const MATERIAL_SPACES = ['my-files', 'team-space'] as const;
export type MaterialSpaceName = (typeof MATERIAL_SPACES)[number];

/** A cloud file or folder that an assistant works from. */
export interface MaterialSyncItem {
  readonly source: MaterialSpaceName;
  readonly kind: MaterialKind;
  /** The id that the file space knows it by. */
  readonly ref: string;
}

export type MaterialFailure = 'not-found' | 'offline' | 'failed' | 'unconfigured' | 'too-large';

/** A file that could not be copied. In a folder the path leads on from there, with "/". */
export interface FailedFile {
  readonly path: string;
  readonly reason: MaterialFailure;
}

export interface CopiedFile {
  readonly path: string;
  readonly size: number;
  /** An older version, kept because the present one could not be had. */
  readonly stale?: true;
}

/** Where the copy of one material lies, and how whole it is. */
export type SyncedCopy = (
  | { readonly path: string; readonly size: number }
  | { readonly path: string; readonly files: readonly CopiedFile[] }
) & {
  readonly failed?: readonly FailedFile[];
  /** How many files of a folder were left out because there are too many. */
  readonly overLimit?: number;
  /** Changes with what the copy holds. */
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

/** What a page or the agent asks for; nothing when one entry is not as it has to be. */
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
