import { readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { errorClassOf, errorCode } from '../../common/errors.ts';
import { exists, isWithin, removeTree, unlessMissing } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { sha256Of } from '../../common/sha256.ts';
import { ownerFolder } from '../../library/index.ts';
import type { MyFileNode, MyFilesOwner } from '../../library/records.ts';
import type { MaterialKind } from '../assistants/records.ts';
import { readCopyManifest, type SyncedCopyManifest } from './manifest.ts';
import {
  ACCESS_DENIED,
  materialRevocationKey,
  type Revocations,
  readRevocations,
  writeRevocations,
} from './revocations.ts';

/** One owner's copies of files in one file space, and the markers for files that were revoked. */
export interface OwnerCopies {
  /** Returns the paths for the copy of an item, whether or not it exists. */
  locationOf(item: CopiedItem): CopyLocation;
  revocations(): Promise<Revocations>;
  /** Removes markers. The values are ids of cloud files and texts from `copyMarker`. */
  unrevoke(values: readonly string[]): Promise<void>;
  /** Deletes a copy. Never rejects: failures are logged. */
  withdraw(key: string): Promise<void>;
  /** Deletes copies of files that are no longer in the listing. Stops if the user signs out. */
  withdrawDeleted(nodes: readonly MyFileNode[], isOwner: () => boolean): Promise<void>;
  /** Call when the owner may no longer read the file space. Deletes all copies. */
  withdrawAll(): Promise<void>;
  /** Marks these files and folders, and deletes their copies. */
  revoke(ids: readonly string[]): Promise<void>;
  /** Deletes copies again that are marked but still there. */
  retryWithdrawals(isOwner: () => boolean): Promise<void>;
  hasCopies(): Promise<boolean>;
}

export interface CopiedItem {
  readonly kind: MaterialKind;
  readonly ref: string;
}

export interface CopyLocation {
  /** Does not depend on the name of the file or folder. */
  readonly key: string;
  readonly content: string;
  readonly manifest: string;
}

const COPY_NAME = /^([\da-f]{32})(?:\.json)?$/;

/** Returns the value that marks a whole copy as revoked. */
export function copyMarker(key: string): string {
  return `copy:${key}`;
}

export function createOwnerCopies(
  spaceDirectory: string,
  owner: MyFilesOwner,
  log: Log,
): OwnerCopies {
  const directory = join(spaceDirectory, 'materials', ownerFolder(owner));
  const locationAt = (key: string): CopyLocation => ({
    key,
    content: join(directory, key),
    manifest: join(directory, `${key}.json`),
  });

  /**
   * Throws if a symbolic link leads out of the file space's folder, because nothing may be deleted
   * there.
   */
  async function checkDirectory(): Promise<void> {
    const [space, target] = await Promise.all([realpath(spaceDirectory), realpath(directory)]);
    if (space === target || !isWithin(space, target)) {
      throw new Error('Material cleanup directory escapes its space');
    }
  }

  /** Adds markers for these values, and returns them, also if some existed before. */
  async function mark(values: readonly string[]): Promise<Revocations> {
    const markers = markersOf(values);
    await writeRevocations(directory, markers.union(await readRevocations(directory)));
    return markers;
  }

  async function withdraw(key: string): Promise<void> {
    const { content, manifest } = locationAt(key);
    try {
      await checkDirectory();
      await removeTree(content);
      await removeTree(manifest);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return;
      log(`deleted-copy cleanup failed (${errorClassOf(error)})`);
    }
  }

  /** Yields each copy with the ids of its files. After a crash, a copy may have no manifest. */
  async function* copies(): AsyncGenerator<readonly [key: string, fileIds: readonly string[]]> {
    const names = (await unlessMissing(readdir(directory))) ?? [];
    const keys = new Set(names.map((name) => COPY_NAME.exec(name)?.[1]));
    for (const key of keys) {
      if (key !== undefined)
        yield [key, fileIdsOf(await readCopyManifest(locationAt(key).manifest, log))];
    }
  }

  async function withdrawMarked(markers: Revocations, isOwner = () => true): Promise<void> {
    const isMarked = (value: string) => markers.has(materialRevocationKey(value));
    for await (const [key, fileIds] of copies()) {
      if (!isOwner()) return;
      const isRevoked = markers.has(ACCESS_DENIED) || isMarked(copyMarker(key));
      if (isRevoked || fileIds.some(isMarked)) await withdraw(key);
    }
  }

  return Object.freeze<OwnerCopies>({
    locationOf: ({ kind, ref }) => locationAt(keyOf(kind, ref)),
    revocations: () => readRevocations(directory),
    async unrevoke(values) {
      const markers = await readRevocations(directory);
      const removed = markersOf(values);
      if (!markers.isDisjointFrom(removed)) {
        await writeRevocations(directory, markers.difference(removed));
      }
    },
    withdraw,
    async withdrawDeleted(nodes, isOwner) {
      if (!(await exists(directory))) return;
      await checkDirectory();
      const ids = new Set(nodes.map(({ id }) => id));
      const keys = await keysOf(nodes);
      for await (const [key, fileIds] of copies()) {
        if (!isOwner()) return;
        const deleted = fileIds.filter((id) => !ids.has(id));
        if (!keys.has(key)) deleted.push(copyMarker(key));
        if (deleted.length === 0) continue;
        await mark(deleted);
        await withdraw(key);
      }
      const markers = await readRevocations(directory);
      if (isOwner() && markers.has(ACCESS_DENIED)) {
        await writeRevocations(directory, markers.difference(new Set([ACCESS_DENIED])));
      }
    },
    async withdrawAll() {
      await withdrawMarked(await mark(['access-denied']));
    },
    async revoke(ids) {
      // Without copies, no markers are needed.
      if (!(await exists(directory))) return;
      const keys = ids.flatMap((id) => [keyOf('file', id), keyOf('folder', id)]);
      await withdrawMarked(await mark([...ids, ...keys.map(copyMarker)]));
    },
    async retryWithdrawals(isOwner) {
      const markers = await readRevocations(directory);
      if (markers.size > 0) await withdrawMarked(markers, isOwner);
    },
    hasCopies: () => exists(directory),
  });
}

/** Returns the keys of all nodes. Pauses regularly, because a team can have very many. */
async function keysOf(nodes: readonly MyFileNode[]): Promise<ReadonlySet<string>> {
  const keys = new Set<string>();
  for (const { kind, id } of nodes) {
    keys.add(keyOf(kind, id));
    if (keys.size % 1000 === 0) await setImmediate();
  }
  return keys;
}

function keyOf(kind: MaterialKind, ref: string): string {
  return sha256Of(JSON.stringify([kind, ref])).slice(0, 32);
}

function markersOf(values: readonly string[]): Revocations {
  return new Set(values.map(materialRevocationKey));
}

function fileIdsOf(manifest: SyncedCopyManifest | undefined): string[] {
  return [...(manifest?.files.values() ?? [])].map(({ id }) => id);
}
