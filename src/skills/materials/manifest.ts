import { writeTextAtomic } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import { readIfPresent } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { isFiniteNumber, isOneOf, isRecord, isText, parseJson } from '../../common/records.ts';
import { isSha256, sha256Of } from '../../common/sha256.ts';
import type { MyFileNode } from '../../library/records.ts';
import { MATERIAL_KINDS, type MaterialKind } from '../assistants/records.ts';

/** Describes the copy of one material. The harness reads this file, so its format is fixed. */
export interface SyncedCopyManifest {
  readonly kind: MaterialKind;
  /** Name of the copied file or folder. */
  readonly rootName: string;
  /** Keys are the paths in the folder. For a single file, the key is the root name. */
  readonly files: ReadonlyMap<string, CopiedFileVersion>;
  /** Number of files beyond the limit for a folder, which were not copied. */
  readonly overLimit: number;
}

/** The version of a cloud file that was copied. */
export interface CopiedFileVersion {
  readonly id: string;
  readonly byteSize: number;
  readonly updatedAt: string;
  readonly sha256?: string;
}

const MANIFEST_VERSION = 1;

export function toFileVersion(
  { id, updatedAt, sha256 }: Pick<MyFileNode, 'id' | 'updatedAt' | 'sha256'>,
  byteSize: number,
): CopiedFileVersion {
  return { id, byteSize, updatedAt, ...(sha256 && { sha256 }) };
}

export function isSameVersion(
  one: CopiedFileVersion | undefined,
  other: CopiedFileVersion,
): boolean {
  return (
    one?.id === other.id &&
    one.byteSize === other.byteSize &&
    one.updatedAt === other.updatedAt &&
    one.sha256 === other.sha256
  );
}

/** Returns a hash that changes if a file is added, removed or replaced. */
export function revisionOf({
  kind,
  rootName,
  files,
}: Pick<SyncedCopyManifest, 'kind' | 'rootName' | 'files'>): string | undefined {
  if (kind === 'file') return files.get(rootName)?.sha256;
  const sorted = [...files].sort(([one], [other]) => one.localeCompare(other));
  return sha256Of(JSON.stringify(sorted));
}

/** Returns undefined if there is no valid manifest. */
export async function readCopyManifest(
  path: string,
  log: Log,
): Promise<SyncedCopyManifest | undefined> {
  let text: string | undefined;
  try {
    text = await readIfPresent(path);
  } catch (error) {
    log(`a synced-copy record is unreadable (${errorClassOf(error)})`);
  }
  if (text === undefined) return undefined;
  const json = parseJson(text);
  if (!json) log('a synced-copy record is not JSON; ignored');
  return parseManifest(json?.value);
}

export function writeCopyManifest(path: string, manifest: SyncedCopyManifest): void {
  const { kind, rootName, files, overLimit } = manifest;
  const version = MANIFEST_VERSION;
  const value = { version, kind, rootName, files: Object.fromEntries(files), overLimit };
  writeTextAtomic(path, JSON.stringify(value));
}

function parseManifest(value: unknown): SyncedCopyManifest | undefined {
  if (!isRecord(value) || value.version !== MANIFEST_VERSION) return undefined;
  const { kind, rootName, files, overLimit } = value;
  if (!isRecord(files) || !isOneOf(MATERIAL_KINDS, kind)) return undefined;
  if (!isText(rootName) || !staysInside(rootName)) return undefined;
  const records = Object.entries(files).flatMap(([path, entry]) => {
    const record = parseRecord(entry);
    return record && staysInside(path) ? [[path, record] as const] : [];
  });
  const left = isFiniteNumber(overLimit) ? overLimit : 0;
  return { kind, rootName, files: new Map(records), overLimit: left };
}

/** Other programs can change the manifest, and the app later deletes the files that it lists. */
function staysInside(path: string): boolean {
  return path.split(/[\\/]/).every((part) => !['', '.', '..'].includes(part));
}

function parseRecord(value: unknown): CopiedFileVersion | undefined {
  if (!isRecord(value)) return undefined;
  const { id, byteSize, updatedAt, sha256 } = value;
  if (!isText(id) || !isFiniteNumber(byteSize) || !isText(updatedAt)) return undefined;
  return { id, byteSize, updatedAt, ...(isSha256(sha256) && { sha256 }) };
}
