import { errorClassOf, errorCode } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { createQueue } from '../../common/queue.ts';
import type { MaterialCopies, MaterialSpace } from '../../library/contracts.ts';
import type { MyFilesListResult } from '../../library/records.ts';
import { assistantMaterialRequests } from './channels.ts';
import { createOwnerCopies } from './owner-copies.ts';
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
 * Keeps copies of cloud files on this computer for assistants to work from, and takes them away again
 * from whoever may no longer read them. One piece of work at a time.
 */
export interface MaterialSync extends MaterialCopies {
  /** What became of each, in their order. Without any it only tidies up. Never fails. */
  sync(items: readonly MaterialSyncItem[]): Promise<readonly MaterialSyncEntry[]>;
}

export interface MaterialSyncOptions {
  readonly spaces: Readonly<Record<MaterialSpaceName, MaterialSpace>>;
  /** Of one folder. */
  readonly maxFiles?: number;
  readonly log: Log;
}

const MAX_SYNCED_FILES_PER_FOLDER = 500;

/** A space as one run finds it: with the owner of its beginning, and one listing for all of its items. */
interface Visit extends MaterialSyncContext {
  readonly listing: MyFilesListResult;
}

export function createMaterialSync({
  spaces,
  maxFiles = MAX_SYNCED_FILES_PER_FOLDER,
  ...options
}: MaterialSyncOptions): MaterialSync {
  const log: Log = (line) => options.log(`[assistant-materials] ${line}`);
  const inTurn = createQueue();
  /** Of the person's own files, all that this run was asked for. */
  const personal = new Map<string, MaterialSyncItem>();

  /** For whoever has the space now; nothing when nobody does. */
  function open(source: MaterialSpaceName): MaterialSyncContext | undefined {
    const { owner, ensure, directory } = spaces[source];
    const current = owner();
    if (!current) return undefined;
    const isOwner = () => !current.signal.aborted;
    const copies = createOwnerCopies(directory, current, log);
    return { ensure, copies, isOwner, maxFiles, log };
  }

  async function tidy(source: MaterialSpaceName): Promise<void> {
    const space = open(source);
    if (!space || !(await space.copies.hasCopies())) return;
    const { copies, isOwner } = space;
    await copies.retryWithdrawals(isOwner);
    const answer = await spaces[source].list();
    if (!isOwner()) return;
    if (answer.kind === 'live') await copies.withdrawDeleted(answer.listing.nodes, isOwner);
    if (answer.kind === 'forbidden') await copies.withdrawAll();
  }

  async function listFor(
    source: MaterialSpaceName,
    { copies, isOwner }: MaterialSyncContext,
  ): Promise<MyFilesListResult> {
    try {
      const answer = await spaces[source].list();
      if (answer.kind === 'forbidden' && isOwner()) await copies.withdrawAll();
      if (answer.kind === 'live' && isOwner()) {
        await copies
          .withdrawDeleted(answer.listing.nodes, isOwner)
          .catch((error) => log(`deleted-copy cleanup failed (${errorClassOf(error)})`));
      }
      return answer;
    } catch (error) {
      log(`listing ${source} failed (${errorClassOf(error)})`);
      return { kind: 'failed' };
    }
  }

  async function syncOne(
    item: MaterialSyncItem,
    visits: Map<MaterialSpaceName, Visit>,
  ): Promise<MaterialSyncState> {
    const { source, kind } = item;
    let visit = visits.get(source);
    if (!visit) {
      const space = open(source);
      if (!space) return { state: 'signed-out' };
      visit = { ...space, listing: await listFor(source, space) };
      visits.set(source, visit);
    }
    if (!visit.isOwner()) return { state: 'signed-out' };
    const { listing } = visit;
    try {
      switch (listing.kind) {
        case 'signed-out':
          return { state: 'signed-out' };
        case 'live':
          return await syncWithListing(visit, item, listing.listing.nodes);
        case 'forbidden':
          return unavailableState('not-found');
        case 'unconfigured':
          return unavailableState('unconfigured');
        case 'offline':
          return await resultWithoutListing(visit, item, 'offline');
        default:
          return await resultWithoutListing(visit, item, 'failed');
      }
    } catch (error) {
      log(`syncing a ${source} ${kind} failed (${errorClassOf(error)})`);
      return unavailableState('failed');
    }
  }

  async function run(items: readonly MaterialSyncItem[]): Promise<readonly MaterialSyncEntry[]> {
    if (items.length === 0) {
      for (const source of MATERIAL_SPACES) {
        await tidy(source).catch((error) => {
          if (errorCode(error) === 'ENOENT') return;
          log(`empty-selection cleanup failed (${errorClassOf(error)})`);
        });
      }
    }
    const visits = new Map<MaterialSpaceName, Visit>();
    const entries: MaterialSyncEntry[] = [];
    for (const item of items) entries.push({ ...item, ...(await syncOne(item, visits)) });
    return entries;
  }

  return Object.freeze<MaterialSync>({
    revoke: (source, owner, ids) =>
      inTurn(() => createOwnerCopies(spaces[source].directory, owner, log).revoke(ids)),
    refreshPersonal: () =>
      inTurn(async () => {
        const space = open('my-files');
        if (!space) return;
        const items = [...personal.values()];
        for (const item of items) await space.copies.withdraw(space.copies.locationOf(item).key);
        const entries = await run(items);
        // A file that has gone from the cloud has no copy that could be old.
        const isGone = (entry: MaterialSyncEntry) =>
          entry.state === 'unavailable' && entry.reason === 'not-found';
        if (!entries.every((entry) => entry.state === 'available' || isGone(entry))) {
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
