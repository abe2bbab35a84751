import { errorClassOf, errorCode } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { createQueue } from '../../common/queue.ts';
import type { MaterialCopies, MaterialSpace } from '../../library/contracts.ts';
import type { MyFilesListResult } from '../../library/records.ts';
import { createOwnerCopies } from './owner-copies.ts';
import { assistantMaterialRequests } from './page-api.ts';
import {
  MATERIAL_SPACES,
  type MaterialSpaceName,
  type MaterialSyncEntry,
  type MaterialSyncItem,
  type MaterialSyncState,
  materialSyncItemsOf,
} from './records.ts';
import {
  type MaterialSyncContext,
  resultWithoutListing,
  syncWithListing,
  unavailableState,
} from './sync-item.ts';

/**
 * Copies the cloud files that assistants use as materials to this computer, and deletes the copies
 * when the user may no longer read the files. Runs one job at a time.
 */
export interface MaterialSync extends MaterialCopies {
  /** Returns one entry for each item. Without items, only deletes old copies. Never rejects. */
  sync(items: readonly MaterialSyncItem[]): Promise<readonly MaterialSyncEntry[]>;
}

export interface MaterialSyncOptions {
  readonly spaces: Readonly<Record<MaterialSpaceName, MaterialSpace>>;
  /** Limit for one folder. */
  readonly maxFiles?: number;
  readonly log: Log;
}

const MAX_SYNCED_FILES_PER_FOLDER = 500;

/** A file space during one run. All items use the same owner and listing. */
interface SpaceSnapshot extends MaterialSyncContext {
  readonly listing: MyFilesListResult;
}

export function createMaterialSync({
  spaces,
  maxFiles = MAX_SYNCED_FILES_PER_FOLDER,
  ...options
}: MaterialSyncOptions): MaterialSync {
  const log: Log = (line) => options.log(`[assistant-materials] ${line}`);
  const inTurn = createQueue();
  /** All materials from My Files that were requested since the app started. */
  const personal = new Map<string, MaterialSyncItem>();

  /** Returns undefined if the file space has no owner now. */
  function open(source: MaterialSpaceName): MaterialSyncContext | undefined {
    const { owner, ensure, directory } = spaces[source];
    const current = owner();
    if (!current) return undefined;
    const isOwner = () => !current.signal.aborted;
    const copies = createOwnerCopies(directory, current, log);
    return { ensure, copies, isOwner, maxFiles, log };
  }

  async function deleteOldCopies(source: MaterialSpaceName): Promise<void> {
    const space = open(source);
    if (!space || !(await space.copies.hasCopies())) return;
    const { copies, isOwner } = space;
    await copies.retryWithdrawals(isOwner);
    const result = await spaces[source].list();
    if (!isOwner()) return;
    if (result.kind === 'live') await copies.withdrawDeleted(result.listing.nodes, isOwner);
    if (result.kind === 'forbidden') await copies.withdrawAll();
  }

  async function listFor(
    source: MaterialSpaceName,
    { copies, isOwner }: MaterialSyncContext,
  ): Promise<MyFilesListResult> {
    try {
      const result = await spaces[source].list();
      if (result.kind === 'forbidden' && isOwner()) await copies.withdrawAll();
      if (result.kind === 'live' && isOwner()) {
        await copies
          .withdrawDeleted(result.listing.nodes, isOwner)
          .catch((error) => log(`deleted-copy cleanup failed (${errorClassOf(error)})`));
      }
      return result;
    } catch (error) {
      log(`listing ${source} failed (${errorClassOf(error)})`);
      return { kind: 'failed' };
    }
  }

  async function syncOne(
    item: MaterialSyncItem,
    snapshots: Map<MaterialSpaceName, SpaceSnapshot>,
  ): Promise<MaterialSyncState> {
    const { source, kind } = item;
    let snapshot = snapshots.get(source);
    if (!snapshot) {
      const space = open(source);
      if (!space) return { state: 'signed-out' };
      snapshot = { ...space, listing: await listFor(source, space) };
      snapshots.set(source, snapshot);
    }
    if (!snapshot.isOwner()) return { state: 'signed-out' };
    const { listing } = snapshot;
    try {
      switch (listing.kind) {
        case 'signed-out':
          return { state: 'signed-out' };
        case 'live':
          return await syncWithListing(snapshot, item, listing.listing.nodes);
        case 'forbidden':
          return unavailableState('not-found');
        case 'unconfigured':
          return unavailableState('unconfigured');
        case 'offline':
          return await resultWithoutListing(snapshot, item, 'offline');
        default:
          return await resultWithoutListing(snapshot, item, 'failed');
      }
    } catch (error) {
      log(`syncing a ${source} ${kind} failed (${errorClassOf(error)})`);
      return unavailableState('failed');
    }
  }

  async function run(items: readonly MaterialSyncItem[]): Promise<readonly MaterialSyncEntry[]> {
    if (items.length === 0) {
      for (const source of MATERIAL_SPACES) {
        await deleteOldCopies(source).catch((error) => {
          if (errorCode(error) === 'ENOENT') return;
          log(`empty-selection cleanup failed (${errorClassOf(error)})`);
        });
      }
    }
    const snapshots = new Map<MaterialSpaceName, SpaceSnapshot>();
    const entries: MaterialSyncEntry[] = [];
    for (const item of items) entries.push({ ...item, ...(await syncOne(item, snapshots)) });
    return entries;
  }

  return Object.freeze<MaterialSync>({
    revoke: (source, owner, ids) =>
      inTurn(() => createOwnerCopies(spaces[source].directory, owner, log).revoke(ids)),
    refreshPersonal: () =>
      inTurn(async () => {
        if (!open('my-files')) return;
        const entries = await run([...personal.values()]);
        // A file that was deleted from the cloud needs no copy.
        const isDeleted = (entry: MaterialSyncEntry) =>
          entry.state === 'unavailable' && entry.reason === 'not-found';
        if (!entries.every((entry) => entry.state === 'available' || isDeleted(entry))) {
          throw new Error('Personal material refresh incomplete');
        }
      }),
    sync(items) {
      for (const item of items) {
        if (item.source === 'my-files') personal.set(JSON.stringify([item.kind, item.ref]), item);
      }
      return inTurn(() => run(items));
    },
  });
}

/** Registers the page request that copies materials. */
export function registerMaterialSyncIpc({
  requests,
  sync,
}: {
  readonly requests: PageRequestRegistry;
  readonly sync: MaterialSync['sync'];
}): void {
  requests.handle(assistantMaterialRequests.sync, async ([value]) => {
    const items = materialSyncItemsOf(value);
    if (!items) {
      throw new Error('A material sync needs a list of cloud materials: source, kind and id.');
    }
    return { entries: await sync(items) };
  });
}
