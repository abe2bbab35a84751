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
 * The folder of a file space on this computer. It holds the last listing, for use without a connection,
 * and copies of files. It belongs to one owner, and is deleted at sign-out. Operations run one after
 * another and never reject.
 */
export interface MyFilesOfflineStore {
  readonly directory: string;
  read(owner: MyFilesOwner): Promise<SavedListing | null>;
  /** Saves a listing, unless `stillOwner` returns false when the earlier operations are done. */
  save(owner: MyFilesOwner, listing: MyFilesListing, stillOwner: () => boolean): Promise<void>;
  clear(): Promise<void>;
  /** Deletes the folder if it belongs to another owner. */
  retainOnly(owner: MyFilesOwner): Promise<void>;
}

const LIST_FILE = 'offline-list.json';
const VERSION = 1;

export function createMyFilesOfflineStore(options: {
  readonly directory: string;
  /** Name of the file space in the log. */
  readonly label: 'my-files' | 'team-space';
  readonly log: Log;
}): MyFilesOfflineStore {
  const { directory, label, log } = options;
  const path = join(directory, LIST_FILE);
  removeTemporaryFiles(directory);
  const inTurn = createQueue();
  /** True if a former owner's files could not be deleted. They must not be used for the next owner. */
  let hasLeftovers = false;
  /** Number of calls of `save`. */
  let saveCount = 0;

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
      // The list is deleted last, because the next start finds the owner of the other files in it.
      const names = (await unlessMissing(readdir(directory))) ?? [];
      const others = names.filter((name) => name !== LIST_FILE);
      await settleAll(others.map((name) => removeTree(join(directory, name))));
      await removeTree(directory);
      hasLeftovers = false;
    } catch (error) {
      log(`[library] could not clear ${label} local data (${errorCodeOrUnknown(error)})`);
      hasLeftovers = true;
    }
  }

  return Object.freeze<MyFilesOfflineStore>({
    directory,
    read: (owner) =>
      inTurn(async () => {
        const file = await load();
        if (typeof file === 'string' || file.version !== VERSION) return null;
        const { savedAt } = file;
        const listing = isOwnedBy(file, owner) && myFilesListingOf(file.listing);
        return listing && isText(savedAt) ? { listing, savedAt } : null;
      }),
    save({ slug, userId }, listing, stillOwner) {
      saveCount += 1;
      const number = saveCount;
      return inTurn(async () => {
        // Each uploaded file leads to a new listing. Only the last one is saved.
        if (!userId || !stillOwner() || number !== saveCount) return;
        if (hasLeftovers) await clear();
        if (hasLeftovers) return;
        try {
          await mkdir(directory, { recursive: true, mode: 0o700 });
          await writeFileDurably(path, serializeInParts({ slug, userId }, listing));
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
        if (file === 'unreadable' || !isOwnedBy(file, owner)) await clear();
      }),
  });
}

const NODES_PER_PART = 100;

/** Returns the file as JSON in parts, so that other work can run in between. */
function* serializeInParts(
  owner: Required<MyFilesOwner>,
  listing: MyFilesListing,
): Generator<string> {
  const { nodes, ...rest } = listing;
  const head = JSON.stringify({ version: VERSION, owner, savedAt: new Date().toISOString() });
  yield `${head.slice(0, -1)},"listing":{"nodes":[`;
  for (let start = 0; start < nodes.length; start += NODES_PER_PART) {
    const part = JSON.stringify(nodes.slice(start, start + NODES_PER_PART));
    yield (start > 0 ? ',' : '') + part.slice(1, -1);
  }
  yield `],${JSON.stringify(rest).slice(1)}}`;
}

/** Returns false if the user is unknown. */
function isOwnedBy({ owner }: Readonly<Record<string, unknown>>, expected: MyFilesOwner): boolean {
  return (
    isRecord(owner) &&
    expected.userId !== undefined &&
    owner.slug === expected.slug &&
    owner.userId === expected.userId
  );
}
