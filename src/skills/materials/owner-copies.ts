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

/** The copies that one owner has of one file space, and what they may no longer read of it. */
export interface OwnerCopies {
  /** Where the copy of an item lies, and what it holds. */
  locationOf(item: CopiedItem): CopyLocation;
  revocations(): Promise<Revocations>;
  /** By what was marked: ids of cloud files, and "copy:" with an item's key. */
  unrevoke(values: readonly string[]): Promise<void>;
  /** Never fails: what stays is told in the log, and may not be read all the same. */
  withdraw(key: string): Promise<void>;
  /** Withdraws copies of what is no longer there. The owner may go meanwhile, which ends it. */
  withdrawDeleted(nodes: readonly MyFileNode[], isOwner: () => boolean): Promise<void>;
  /** The space lets the owner read nothing any more. */
  withdrawAll(): Promise<void>;
  revoke(ids: readonly string[]): Promise<void>;
  /** Withdraws once more what should have gone. */
  retryWithdrawals(isOwner: () => boolean): Promise<void>;
  hasCopies(): Promise<boolean>;
}

export interface CopiedItem {
  readonly kind: MaterialKind;
  readonly ref: string;
}

export interface CopyLocation {
  /** Names the copy, whatever its file or folder is called. */
  readonly key: string;
  readonly content: string;
  readonly manifest: string;
}

const COPY_NAME = /^([\da-f]{32})(?:\.json)?$/;

export function copyMarker(key: string): string {
  return `copy:${key}`;
}

export function createOwnerCopies(
  spaceDirectory: string,
  owner: MyFilesOwner,
  log: Log,
): OwnerCopies {
  const directory = join(spaceDirectory, 'materials', ownerFolder(owner));
  const placeAt = (key: string): CopyLocation => ({
    key,
    content: join(directory, key),
    manifest: join(directory, `${key}.json`),
  });

  /** A link may have taken the folder's place, and nothing is removed elsewhere. */
  async function checkPlace(): Promise<void> {
    const [space, place] = await Promise.all([realpath(spaceDirectory), realpath(directory)]);
    if (space === place || !isWithin(space, place)) {
      throw new Error('Material cleanup directory escapes its space');
    }
  }

  /** Answers those markers alone. */
  async function mark(values: readonly string[]): Promise<Revocations> {
    const markers = markersOf(values);
    await writeRevocations(directory, markers.union(await readRevocations(directory)));
    return markers;
  }

  async function withdraw(key: string): Promise<void> {
    const { content, manifest } = placeAt(key);
    try {
      await checkPlace();
      await removeTree(content);
      await removeTree(manifest);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return;
      log(`deleted-copy cleanup failed (${errorClassOf(error)})`);
    }
  }

  /** One after the other, with the ids of the files in it. A killed run may have left one without a record. */
  async function* copies(): AsyncGenerator<readonly [key: string, fileIds: readonly string[]]> {
    const names = (await unlessMissing(readdir(directory))) ?? [];
    const keys = new Set(names.map((name) => COPY_NAME.exec(name)?.[1]));
    for (const key of keys) {
      if (key !== undefined)
        yield [key, fileIdsOf(await readCopyManifest(placeAt(key).manifest, log))];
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
    locationOf: ({ kind, ref }) => placeAt(keyOf(kind, ref)),
    revocations: () => readRevocations(directory),
    async unrevoke(values) {
      const markers = await readRevocations(directory);
      const lifted = markersOf(values);
      if (!markers.isDisjointFrom(lifted)) {
        await writeRevocations(directory, markers.difference(lifted));
      }
    },
    withdraw,
    async withdrawDeleted(nodes, isOwner) {
      if (!(await exists(directory))) return;
      await checkPlace();
      const ids = new Set(nodes.map(({ id }) => id));
      const keys = await keysOf(nodes);
      for await (const [key, fileIds] of copies()) {
        if (!isOwner()) return;
        const gone = fileIds.filter((id) => !ids.has(id));
        if (!keys.has(key)) gone.push(copyMarker(key));
        if (gone.length === 0) continue;
        await mark(gone);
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
      // Without a copy there is nothing to keep anybody from.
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

/** Of all that a team has: others get a turn meanwhile. */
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
