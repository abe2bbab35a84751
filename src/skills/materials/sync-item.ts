import { mkdir, readdir, rmdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { copyFileAtomic } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import { exists, removeTree } from '../../common/files.ts';
import { inParallel } from '../../common/in-parallel.ts';
import type { Log } from '../../common/log.ts';
import { hasContentHash } from '../../common/sha256.ts';
import type { MaterialSpace } from '../../library/contracts.ts';
import type { MyFileNode } from '../../library/records.ts';
import { type CopyTarget, filesUnder, segmentOf } from './copy-names.ts';
import {
  type CopiedFileVersion,
  isSameVersion,
  readCopyManifest,
  revisionOf,
  type SyncedCopyManifest,
  toFileVersion,
  writeCopyManifest,
} from './manifest.ts';
import { type CopiedItem, copyMarker, type OwnerCopies } from './owner-copies.ts';
import {
  type CopiedFile,
  type FailedFile,
  MAX_SYNCED_FILE_BYTES,
  type MaterialFailure,
  type MaterialSyncState,
} from './records.ts';
import { ACCESS_DENIED, materialRevocationKey } from './revocations.ts';

/** Everything that the sync of one item needs. */
export interface MaterialSyncContext {
  readonly ensure: MaterialSpace['ensure'];
  readonly copies: OwnerCopies;
  /** Returns false once the user has signed out. Check after every wait. */
  readonly isOwner: () => boolean;
  readonly maxFiles: number;
  readonly log: Log;
}

const SIGNED_OUT: MaterialSyncState = { state: 'signed-out' };

export function unavailableState(reason: MaterialFailure): MaterialSyncState {
  return { state: 'unavailable', reason };
}

/** Updates the copy of an item, file by file, to the current listing. */
export async function syncWithListing(
  sync: MaterialSyncContext,
  { kind, ref }: CopiedItem,
  nodes: readonly MyFileNode[],
): Promise<MaterialSyncState> {
  const { copies, isOwner, maxFiles, log } = sync;
  const location = copies.locationOf({ kind, ref });
  const node = nodes.find((candidate) => candidate.id === ref && candidate.kind === kind);
  if (!node) {
    await copies.withdraw(location.key);
    return unavailableState('not-found');
  }

  const rootName = segmentOf(node.name);
  const root = join(location.content, rootName);
  const targets = kind === 'file' ? [{ node, path: rootName }] : filesUnder(nodes, ref);
  const wanted = targets.slice(0, maxFiles);
  const overLimit = targets.length - wanted.length;
  let previous = await readCopyManifest(location.manifest, log);
  if (previous?.kind !== kind || previous.rootName !== rootName) {
    previous = undefined;
    await copies.withdraw(location.key);
    if (await exists(location.content)) return unavailableState('failed');
  }
  await removePartialFiles(location.content);
  const pathOf = ({ path }: CopyTarget) => (kind === 'file' ? root : join(root, path));
  const remove = (path: string) =>
    kind === 'file' ? removeTree(root) : removeWithEmptyFolders(root, path);
  // Delete old files before new ones are copied: "Report" and "report" are the same file on many
  // disks.
  const paths = new Set(wanted.map(({ path }) => path));
  for (const path of previous?.files.keys() ?? []) if (!paths.has(path)) await remove(path);
  const copied = await copyFiles(sync, wanted, previous, pathOf);
  if (!copied) {
    // The user has signed out, so nothing of the copy may stay.
    await removeTree(location.content);
    return SIGNED_OUT;
  }

  const { records, present, failed } = copied;
  for (const { path } of failed) await remove(path);
  if (kind === 'folder') await mkdir(root, { recursive: true });
  if (!isOwner()) return SIGNED_OUT;

  const manifest: SyncedCopyManifest = { kind, rootName, files: records, overLimit };
  const isClean = failed.length === 0 && overLimit === 0 && !present.some(({ stale }) => stale);
  try {
    writeCopyManifest(location.manifest, manifest);
    const ids = [...records.values()].map(({ id }) => id);
    if (isClean) await copies.unrevoke([ref, copyMarker(location.key), ...ids]);
  } catch (error) {
    log(`the synced-copy record could not be written (${errorClassOf(error)})`);
  }
  return describe(root, manifest, present, failed);
}

interface CopiedFiles {
  /** Versions of the copied files, by their paths. */
  readonly records: ReadonlyMap<string, CopiedFileVersion>;
  readonly present: readonly CopiedFile[];
  readonly failed: readonly FailedFile[];
}

/** Returns undefined if the user has signed out. */
async function copyFiles(
  sync: MaterialSyncContext,
  targets: readonly CopyTarget[],
  previous: SyncedCopyManifest | undefined,
  pathOf: (target: CopyTarget) => string,
): Promise<CopiedFiles | undefined> {
  const unchanged = await findUnchanged(targets, previous, pathOf);
  const records = new Map<string, CopiedFileVersion>();
  const present: CopiedFile[] = [];
  const failed: FailedFile[] = [];
  for (const target of targets) {
    const { path } = target;
    const known = previous?.files.get(path);
    const isUnchanged = unchanged.has(target);
    const result = await copyFile(sync, target, pathOf(target), { known, isUnchanged });
    if (result.kind === 'signed-out' || !sync.isOwner()) return undefined;
    if (result.kind === 'failed') {
      failed.push({ path, reason: result.reason });
      continue;
    }
    const { kind, record } = result;
    records.set(path, record);
    present.push({ path, size: record.byteSize, ...(kind === 'older' && { stale: true }) });
  }
  return { records, present, failed };
}

/** Returns the copy from the last sync, if the current listing cannot be loaded. */
export async function resultWithoutListing(
  { copies, log }: MaterialSyncContext,
  item: CopiedItem,
  reason: MaterialFailure,
): Promise<MaterialSyncState> {
  const location = copies.locationOf(item);
  const markers = await copies.revocations();
  const isMarked = (value: string) => markers.has(materialRevocationKey(value));
  if (markers.has(ACCESS_DENIED) || isMarked(item.ref) || isMarked(copyMarker(location.key))) {
    return unavailableState('not-found');
  }
  const manifest = await readCopyManifest(location.manifest, log);
  if (manifest?.kind !== item.kind) return unavailableState(reason);
  if ([...manifest.files.values()].some(({ id }) => isMarked(id)))
    return unavailableState('not-found');

  const root = join(location.content, manifest.rootName);
  const present: CopiedFile[] = [];
  for (const [path, record] of manifest.files) {
    const isUnchanged = await hasVersion(item.kind === 'file' ? root : join(root, path), record);
    if (isUnchanged) present.push({ path, size: record.byteSize, stale: true });
  }
  const isEmptyFolder = item.kind === 'folder' && manifest.files.size === 0;
  if (present.length === 0 && !isEmptyFolder) return unavailableState(reason);
  const state = describe(root, manifest, present, []);
  return state.state === 'available' ? { ...state, state: 'stale' } : state;
}

type FileResult =
  | { readonly kind: 'present' | 'older'; readonly record: CopiedFileVersion }
  | { readonly kind: 'failed'; readonly reason: MaterialFailure }
  | { readonly kind: 'signed-out' };

/** Returns the files whose copies are still up to date. */
async function findUnchanged(
  targets: readonly CopyTarget[],
  previous: SyncedCopyManifest | undefined,
  pathOf: (target: CopyTarget) => string,
): Promise<ReadonlySet<CopyTarget>> {
  const unchanged = new Set<CopyTarget>();
  await inParallel(targets, async (target) => {
    const { node, path } = target;
    const known = previous?.files.get(path);
    if (!known || !isSameVersion(known, toFileVersion(node, node.byteSize ?? 0))) return;
    if (await hasVersion(pathOf(target), known)) unchanged.add(target);
  });
  return unchanged;
}

/** Copies one file. If the download fails, keeps an older version. */
async function copyFile(
  { ensure, isOwner, log }: MaterialSyncContext,
  { node }: CopyTarget,
  path: string,
  {
    known,
    isUnchanged,
  }: { readonly known: CopiedFileVersion | undefined; readonly isUnchanged: boolean },
): Promise<FileResult> {
  const { id, byteSize, sha256 } = node;
  if (byteSize === null) return { kind: 'failed', reason: 'failed' };
  if (byteSize > MAX_SYNCED_FILE_BYTES) return { kind: 'failed', reason: 'too-large' };
  const record = toFileVersion(node, byteSize);
  if (isUnchanged) return { kind: 'present', record };
  const copy = await ensure({ id, byteSize, sha256 });
  // The server can refuse the token of a user who is still signed in.
  if (!isOwner()) return { kind: 'signed-out' };
  let reason: MaterialFailure = 'failed';
  if (copy.kind === 'ok') {
    try {
      await mkdir(dirname(path), { recursive: true });
      await copyFileAtomic(copy.path, path);
      return { kind: 'present', record };
    } catch (error) {
      log(`a synced file could not be written (${errorClassOf(error)})`);
    }
  } else if (copy.kind === 'not-found' || copy.kind === 'offline') {
    reason = copy.kind;
  }
  const isThere = known && (await sizeOf(path)) === known.byteSize;
  return isThere ? { kind: 'older', record: known } : { kind: 'failed', reason };
}

function describe(
  root: string,
  manifest: SyncedCopyManifest,
  present: readonly CopiedFile[],
  failures: readonly FailedFile[],
): MaterialSyncState {
  const { kind, overLimit } = manifest;
  const [file] = present;
  const [failure] = failures;
  const revision = revisionOf(manifest);
  const failed = failure && { failed: failures };
  const details = { ...failed, ...(revision !== undefined && { revision }) };
  if (!file && failure) return { state: 'unavailable', reason: failure.reason, ...details };
  return {
    state: present.some(({ stale }) => stale) ? 'stale' : 'available',
    path: root,
    ...(kind === 'file' ? { size: file?.size ?? 0 } : { files: present }),
    ...details,
    ...(overLimit > 0 && { overLimit }),
  };
}

async function hasVersion(path: string, { byteSize, sha256 }: CopiedFileVersion): Promise<boolean> {
  return (await sizeOf(path)) === byteSize && (await hasContentHash(path, sha256));
}

/** Returns undefined if there is no such file. */
async function sizeOf(path: string): Promise<number | undefined> {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isFile() ? stats.size : undefined;
}

/** Removes partial files of a copy that was interrupted when the app ended. */
async function removePartialFiles(folder: string): Promise<void> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  const partial = names.filter((name) => /(?:^|[\\/])\.[\da-f-]{36}\.part$/.test(name));
  for (const name of partial) await removeTree(join(folder, name));
}

async function removeWithEmptyFolders(root: string, path: string): Promise<void> {
  const file = join(root, path);
  await removeTree(file);
  for (let folder = dirname(file); folder !== root; folder = dirname(folder)) {
    const isRemoved = await rmdir(folder).then(
      () => true,
      () => false,
    );
    if (!isRemoved) return;
  }
}
