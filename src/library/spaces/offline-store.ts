import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removeTemporaryFiles, writeFileDurably } from '../../common/atomic-files.ts';
import { errorCodeOrUnknown } from '../../common/errors.ts';
import { readIfPresent, removeTree, unlessMissing } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { createQueue } from '../../common/queue.ts';
import { isRecord, isText, parseJson } from '../../common/records.ts';
import { settleAll } from '../../common/wait.ts';
import type { MyFilesListing, MyFilesOwner } from '../records.ts';
import { myFilesListingOf } from './parse-listing.ts';

export interface SavedListing {
  readonly listing: MyFilesListing;
  readonly savedAt: string;
}

/**
 * What a file space keeps on this computer: the last listing, for when no server answers, and beside it
 * the files' contents. All of it belongs to one owner and goes with them. Nothing here fails; what is
 * asked for is done in that order.
 */
export interface MyFilesOfflineStore {
  readonly directory: string;
  read(owner: MyFilesOwner): Promise<SavedListing | null>;
  /** Asks when its turn has come whether the owner is still there. */
  save(owner: MyFilesOwner, listing: MyFilesListing, stillOwner: () => boolean): Promise<void>;
  clear(): Promise<void>;
  /** Clears what was kept for somebody else. */
  retainOnly(owner: MyFilesOwner): Promise<void>;
}

const LIST_FILE = 'offline-list.json';
const VERSION = 1;

export function createMyFilesOfflineStore(options: {
  readonly directory: string;
  /** The space, in the log. */
  readonly label: 'my-files' | 'team-space';
  readonly log: Log;
}): MyFilesOfflineStore {
  const { directory, label, log } = options;
  const path = join(directory, LIST_FILE);
  removeTemporaryFiles(directory);
  const inTurn = createQueue();
  /** Somebody's files could not be removed, and must not pass for the next one's. */
  let leftBehind = false;
  /** How many were asked for. */
  let saves = 0;

  async function load(): Promise<'absent' | 'unreadable' | Readonly<Record<string, unknown>>> {
    let text: string | undefined;
    try {
      text = await readIfPresent(path);
    } catch (error) {
      log(`[library] ${label} offline list unreadable (${errorCodeOrUnknown(error)})`);
      return 'unreadable';
    }
    if (text === undefined) return 'absent';
    const json = parseJson(text);
    if (!json) log(`[library] ${label} offline list is not JSON; ignored`);
    return isRecord(json?.value) ? json.value : 'unreadable';
  }

  async function clear(): Promise<void> {
    try {
      // The list goes last: it tells the next start whose the rest is.
      const names = (await unlessMissing(readdir(directory))) ?? [];
      const others = names.filter((name) => name !== LIST_FILE);
      await settleAll(others.map((name) => removeTree(join(directory, name))));
      await removeTree(directory);
      leftBehind = false;
    } catch (error) {
      log(`[library] could not clear ${label} local data (${errorCodeOrUnknown(error)})`);
      leftBehind = true;
    }
  }

  return Object.freeze<MyFilesOfflineStore>({
    directory,
    read: (owner) =>
      inTurn(async () => {
        const file = await load();
        if (typeof file === 'string' || file.version !== VERSION) return null;
        const { savedAt } = file;
        const listing = belongsTo(file, owner) && myFilesListingOf(file.listing);
        return listing && isText(savedAt) ? { listing, savedAt } : null;
      }),
    save({ slug, userId }, listing, stillOwner) {
      saves += 1;
      const number = saves;
      return inTurn(async () => {
        // Each file that comes up brings a listing, and the last one will do.
        if (!userId || !stillOwner() || number !== saves) return;
        if (leftBehind) await clear();
        if (leftBehind) return;
        try {
          await mkdir(directory, { recursive: true, mode: 0o700 });
          await writeFileDurably(path, inPieces({ slug, userId }, listing));
        } catch (error) {
          log(`[library] could not save the ${label} offline list (${errorCodeOrUnknown(error)})`);
        }
      });
    },
    clear: () => inTurn(clear),
    retainOnly: (owner) =>
      inTurn(async () => {
        const file = await load();
        if (file === 'absent') return;
        if (file === 'unreadable' || !belongsTo(file, owner)) await clear();
      }),
  });
}

const NODES_IN_PIECE = 100;

/** The file as JSON. Written at once, tens of thousands of nodes would hold up everything else. */
function* inPieces(owner: Required<MyFilesOwner>, listing: MyFilesListing): Generator<string> {
  const { nodes, ...rest } = listing;
  const head = JSON.stringify({ version: VERSION, owner, savedAt: new Date().toISOString() });
  yield `${head.slice(0, -1)},"listing":{"nodes":[`;
  for (let start = 0; start < nodes.length; start += NODES_IN_PIECE) {
    const piece = JSON.stringify(nodes.slice(start, start + NODES_IN_PIECE));
    yield (start > 0 ? ',' : '') + piece.slice(1, -1);
  }
  yield `],${JSON.stringify(rest).slice(1)}}`;
}

/** Nothing belongs to an owner of whom only the workspace is known. */
function belongsTo({ owner }: Readonly<Record<string, unknown>>, asked: MyFilesOwner): boolean {
  return (
    isRecord(owner) &&
    asked.userId !== undefined &&
    owner.slug === asked.slug &&
    owner.userId === asked.userId
  );
}
