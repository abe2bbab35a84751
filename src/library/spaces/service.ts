import type { MyFilesClient, MyFilesService } from '../contracts.ts';
import type {
  CurrentOwner,
  MyFileNode,
  MyFilesChange,
  MyFilesListing,
  MyFilesListResult,
  MyFilesOwner,
  MyFilesResult,
} from '../records.ts';
import type { MyFilesOfflineStore } from './offline-store.ts';

export interface MyFilesServiceOptions {
  readonly client: MyFilesClient;
  readonly store: MyFilesOfflineStore;
  readonly push: (change: MyFilesChange) => void;
  /** Called for each listing that is newer than the one before. */
  readonly onListing: (listing: MyFilesListing) => void;
  /** Deletes local copies of removed files. `remove` waits for it. */
  readonly onRemoved: (ids: readonly string[], owner: CurrentOwner) => Promise<void>;
  /**
   * Cancels uploads and downloads when the user signs out or changes, so that none writes into the
   * folder after it was deleted.
   */
  readonly endTransfers: () => Promise<void>;
}

/** The latest listing, and its files by id. */
interface LatestListing {
  readonly listing: MyFilesListing;
  readonly files: ReadonlyMap<string, MyFileNode>;
}

/** Failures that the page distinguishes. All others become "failed". */
const LISTING_FAILURES = ['signed-out', 'unconfigured', 'profile-incomplete', 'forbidden'] as const;

export function createMyFilesService(options: MyFilesServiceOptions): MyFilesService {
  const { client, store, push, onListing, onRemoved, endTransfers } = options;
  let latest: LatestListing | undefined;
  /** Number of requested listings. */
  let requestCount = 0;
  /** Listings up to this number are outdated, even if their response arrives later. */
  let outdatedUpTo = 0;
  /** Owner at the last call of `sessionChanged`. Undefined before the first one. */
  let ownerOfFiles: CurrentOwner | null | undefined;
  /** Resolves when the former owner's files have been deleted. */
  let clearing = Promise.resolve();

  function remember(listing: MyFilesListing): void {
    const files = listing.nodes.filter(({ kind }) => kind === 'file');
    latest = { listing, files: new Map(files.map((file) => [file.id, file])) };
  }

  /** Keeps a listing of the server. Does not wait until it is saved. */
  function keepListing(listing: MyFilesListing, owner: CurrentOwner): void {
    remember(listing);
    onListing(listing);
    void store.save(owner, listing, () => !owner.signal.aborted);
  }

  async function list(): Promise<MyFilesListResult> {
    const owner = client.owner();
    if (!owner) return { kind: 'signed-out' };
    requestCount += 1;
    const request = requestCount;
    /** Returns whether no newer listing has arrived. Marks all earlier ones as outdated. */
    const isNewest = () => {
      if (request <= outdatedUpTo) return false;
      outdatedUpTo = request;
      return true;
    };

    const result = await client.list();
    if (result.kind === 'ok') {
      if (isNewest()) keepListing(result.value, owner);
      return { kind: 'live', listing: result.value };
    }
    if (result.kind === 'offline') {
      const saved = await store.read(owner);
      if (owner.signal.aborted) return { kind: 'signed-out' };
      if (saved && isNewest()) remember(saved.listing);
      return { kind: 'offline', listing: null, savedAt: null, ...saved };
    }
    return { kind: LISTING_FAILURES.find((kind) => kind === result.kind) ?? 'failed' };
  }

  async function clearFormerOwner(owner: MyFilesOwner | null, isStart: boolean): Promise<void> {
    latest = undefined;
    outdatedUpTo = requestCount;
    if (isStart) {
      await (owner ? store.retainOnly(owner) : store.clear());
    } else {
      await endTransfers();
      await store.clear();
    }
    // Push at the start as well: a page that asked before the workspace was known shows no files.
    push({ reason: 'session' });
  }

  /** Tells the page about a change. "forbidden" can mean that the user's rights have changed. */
  async function withChangePush<Value>(result: Promise<MyFilesResult<Value>>) {
    const { kind } = await result;
    if (kind === 'ok' || kind === 'forbidden') push({ reason: 'changed' });
    return result;
  }

  return Object.freeze<MyFilesService>({
    list,
    createFolder: (parentId, name) => withChangePush(client.createFolder(parentId, name)),
    rename: (id, name) => withChangePush(client.update(id, { name })),
    move: (id, parentId) => withChangePush(client.update(id, { parentId })),
    async remove(id) {
      const owner = client.owner();
      if (!owner) return { kind: 'signed-out' };
      // Collect the ids first, because the listing loses the contents of a removed folder.
      const ids = withContents(id, latest?.listing.nodes ?? []);
      const result = await withChangePush(client.remove(id));
      if (result.kind === 'ok') await onRemoved(ids, owner);
      return result;
    },

    sessionChanged() {
      const owner = client.owner();
      const former = ownerOfFiles;
      ownerOfFiles = owner;
      if (former === undefined || former?.signal !== owner?.signal) {
        clearing = clearFormerOwner(owner, former === undefined);
      } else if (former?.userId !== owner?.userId) {
        // After sign-in, the server may name the user only later. The owner of the files is still the same.
        push({ reason: 'changed' });
      }
      return clearing;
    },

    acceptFile(node) {
      outdatedUpTo = requestCount;
      const owner = client.owner();
      if (!owner || !latest) return;
      const before = latest.files.get(node.id);
      const { nodes, usage, ...rest } = latest.listing;
      const addedBytes = (node.byteSize ?? 0) - (before?.byteSize ?? 0);
      const listing = {
        nodes: before ? nodes.map((known) => (known === before ? node : known)) : [...nodes, node],
        usage: { ...usage, usedBytes: Math.max(0, usage.usedBytes + addedBytes) },
        ...rest,
      };
      keepListing(listing, owner);
      push({ reason: 'changed' });
    },

    async file(id) {
      const known = latest?.files.get(id);
      if (known) return { kind: 'ok', value: known };
      const result = await list();
      if (result.kind !== 'live' && result.kind !== 'offline') return result;
      const file = result.listing?.nodes.find((node) => node.id === id && node.kind === 'file');
      if (file) return { kind: 'ok', value: file };
      return { kind: result.kind === 'live' ? 'not-found' : 'offline' };
    },
  });
}

/** Returns the ids of a node and everything in it. */
function withContents(id: string, nodes: readonly MyFileNode[]): readonly string[] {
  const byFolder = Map.groupBy(nodes, ({ parentId }) => parentId);
  const ids = new Set([id]);
  // The loop also visits the ids that it adds.
  for (const folder of ids) for (const node of byFolder.get(folder) ?? []) ids.add(node.id);
  return [...ids];
}
