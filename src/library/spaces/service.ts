import type { MyFilesClient, MyFilesService } from '../contracts.ts';
import type {
  CurrentOwner,
  MyFileNode,
  MyFilesAnswer,
  MyFilesChange,
  MyFilesListing,
  MyFilesListResult,
  MyFilesOwner,
} from '../records.ts';
import type { MyFilesOfflineStore } from './offline-store.ts';

export interface MyFilesServiceOptions {
  readonly client: MyFilesClient;
  readonly store: MyFilesOfflineStore;
  readonly push: (change: MyFilesChange) => void;
  /** Hears each listing that is newer than the last. */
  readonly onListing: (listing: MyFilesListing) => void;
  /** Awaited: whoever removes a file wants its copies gone too. */
  readonly onRemoved: (ids: readonly string[], owner: CurrentOwner) => Promise<void>;
  /** Somebody else's files must not arrive in a folder that was just cleared. */
  readonly endTransfers: () => Promise<void>;
}

/** A listing, and its files by their ids. */
interface Remembered {
  readonly listing: MyFilesListing;
  readonly files: ReadonlyMap<string, MyFileNode>;
}

/** What a listing may fail by, and the page is told. */
const TOLD = ['signed-out', 'unconfigured', 'profile-incomplete', 'forbidden'] as const;

export function createMyFilesService(options: MyFilesServiceOptions): MyFilesService {
  const { client, store, push, onListing, onRemoved, endTransfers } = options;
  let remembered: Remembered | undefined;
  /** How often a listing was asked for. */
  let asked = 0;
  /** Listings asked for up to then are older than what is known. */
  let outdated = 0;
  /** Owner at the last call of `sessionChanged`. Undefined before the first one. */
  let followed: CurrentOwner | null | undefined;
  /** Settles when nothing is left of the one before them. */
  let cleared = Promise.resolve();

  function remember(listing: MyFilesListing): void {
    const files = listing.nodes.filter(({ kind }) => kind === 'file');
    remembered = { listing, files: new Map(files.map((file) => [file.id, file])) };
  }

  /** Of the server. The disk may take its time. */
  function takeIn(listing: MyFilesListing, owner: CurrentOwner): void {
    remember(listing);
    onListing(listing);
    void store.save(owner, listing, () => !owner.signal.aborted);
  }

  async function list(): Promise<MyFilesListResult> {
    const owner = client.owner();
    if (!owner) return { kind: 'signed-out' };
    asked += 1;
    const request = asked;
    /** Whether nothing newer has come meanwhile. */
    const isNewest = () => {
      if (request <= outdated) return false;
      outdated = request;
      return true;
    };

    const answer = await client.list();
    if (answer.kind === 'ok') {
      if (isNewest()) takeIn(answer.value, owner);
      return { kind: 'live', listing: answer.value };
    }
    if (answer.kind === 'offline') {
      const saved = await store.read(owner);
      if (owner.signal.aborted) return { kind: 'signed-out' };
      if (saved && isNewest()) remember(saved.listing);
      return { kind: 'offline', listing: null, savedAt: null, ...saved };
    }
    return { kind: TOLD.find((kind) => kind === answer.kind) ?? 'failed' };
  }

  async function makeRoomFor(owner: MyFilesOwner | null, isStart: boolean): Promise<void> {
    remembered = undefined;
    outdated = asked;
    if (isStart) {
      await (owner ? store.retainOnly(owner) : store.clear());
    } else {
      await endTransfers();
      await store.clear();
    }
    // Also at the start: a page that asked before the workspace was known shows no files.
    push({ reason: 'session' });
  }

  /** A refusal may mean that the person's rights have changed. */
  async function written<Value>(answer: Promise<MyFilesAnswer<Value>>) {
    const { kind } = await answer;
    if (kind === 'ok' || kind === 'forbidden') push({ reason: 'changed' });
    return answer;
  }

  return Object.freeze<MyFilesService>({
    list,
    createFolder: (parentId, name) => written(client.createFolder(parentId, name)),
    rename: (id, name) => written(client.update(id, { name })),
    move: (id, parentId) => written(client.update(id, { parentId })),
    async remove(id) {
      const owner = client.owner();
      if (!owner) return { kind: 'signed-out' };
      // The server forgets what was in a folder as soon as it is asked.
      const ids = withContents(id, remembered?.listing.nodes ?? []);
      const answer = await written(client.remove(id));
      if (answer.kind === 'ok') await onRemoved(ids, owner);
      return answer;
    },

    sessionChanged() {
      const owner = client.owner();
      const former = followed;
      followed = owner;
      if (former === undefined || former?.signal !== owner?.signal) {
        cleared = makeRoomFor(owner, former === undefined);
      } else if (former?.userId !== owner?.userId) {
        // After sign-in, the server may name the user only later. The files are still theirs.
        push({ reason: 'changed' });
      }
      return cleared;
    },

    acceptFile(node) {
      outdated = asked;
      const owner = client.owner();
      if (!owner || !remembered) return;
      const before = remembered.files.get(node.id);
      const { nodes, usage, ...rest } = remembered.listing;
      const grown = (node.byteSize ?? 0) - (before?.byteSize ?? 0);
      const listing = {
        nodes: before ? nodes.map((known) => (known === before ? node : known)) : [...nodes, node],
        usage: { ...usage, usedBytes: Math.max(0, usage.usedBytes + grown) },
        ...rest,
      };
      takeIn(listing, owner);
      push({ reason: 'changed' });
    },

    async file(id) {
      const known = remembered?.files.get(id);
      if (known) return { kind: 'ok', value: known };
      const answer = await list();
      if (answer.kind !== 'live' && answer.kind !== 'offline') return answer;
      const file = answer.listing?.nodes.find((node) => node.id === id && node.kind === 'file');
      if (file) return { kind: 'ok', value: file };
      return { kind: answer.kind === 'live' ? 'not-found' : 'offline' };
    },
  });
}

/** The node, and all that lies in it at any depth. */
function withContents(id: string, nodes: readonly MyFileNode[]): readonly string[] {
  const byFolder = Map.groupBy(nodes, ({ parentId }) => parentId);
  const ids = new Set([id]);
  // The loop also comes to what is added in it.
  for (const folder of ids) for (const node of byFolder.get(folder) ?? []) ids.add(node.id);
  return [...ids];
}
