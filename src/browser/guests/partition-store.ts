import { randomBytes } from 'node:crypto';
import { lstat, mkdir, readdir, readFile, realpath, rm, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import { createQueue } from '../../common/queue.ts';
import { parseJsonObject } from '../../common/records.ts';
import { PARTITIONS_FOLDER } from '../../platform/index.ts';
import {
  type BrowserIdentity,
  browserUserKey,
  isAppPartitionName,
  ownedPrefix,
  type PartitionOwner,
} from './partition-names.ts';

/** The partitions that guests may use now. */
export type PartitionScope =
  | { readonly kind: 'closed' }
  /** Only partitions in memory, which are erased when their page is gone. */
  | { readonly kind: 'ephemeral' }
  | ({ readonly kind: 'persistent' } & PartitionOwner);

interface PartitionOwnerRecord {
  readonly version: 1;
  readonly user: string;
  /**
   * Random part of the partition names. Changes when another user signs in, or after a sign-out.
   */
  readonly slot: string;
}

/** Logs a message and the error that caused it. */
export type PartitionLog = (message: string, error?: unknown) => void;

const CLOSED: PartitionScope = { kind: 'closed' };

/** Keeps the guests' data of one user on disk, and deletes that of every other user. */
export class BrowserPartitionStore {
  readonly #directory: string;
  readonly #log: PartitionLog;
  #scope: PartitionScope = CLOSED;
  /** Runs changes of the owner one after another. */
  readonly #changes = createQueue();

  /** The directory contains the owner record and the folder of partitions. */
  constructor(directory: string, log: PartitionLog) {
    this.#directory = directory;
    this.#log = log;
  }

  /** Resolves after all pending changes. */
  scope(): Promise<PartitionScope> {
    return this.#changes(async () => this.#scope);
  }

  /**
   * Makes a user the owner, who keeps earlier logins if they are theirs. Rejects if the record
   * cannot be written.
   */
  adopt(identity: BrowserIdentity): Promise<PartitionScope> {
    return this.#changes(async () => {
      if (identity.kind !== 'user') {
        await this.#removeOwner();
        if (identity.kind === 'unknown-user') this.#scope = { kind: 'ephemeral' };
        return this.#scope;
      }
      this.#scope = CLOSED;
      const user = browserUserKey(identity.id);
      const { slot } = (await this.#readRecord(user)) ?? (await this.#createRecord(user));
      const prefix = ownedPrefix(user, slot);
      this.#scope = { kind: 'persistent', prefix, slot };
      await this.#deletePartitions(prefix);
      return this.#scope;
    });
  }

  forget(): Promise<void> {
    return this.#changes(() => this.#removeOwner());
  }

  get #recordPath(): string {
    return join(this.#directory, 'sidebar-browser-partitions.json');
  }

  async #readRecord(user: string): Promise<PartitionOwnerRecord | undefined> {
    let text: string;
    try {
      text = await readFile(this.#recordPath, 'utf8');
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        this.#log('[browser] reading the partition owner record failed', error);
      }
      return undefined;
    }
    const record = parseRecord(text);
    if (!record) {
      this.#log(
        '[browser] the partition owner record is unreadable; treating every partition as foreign',
      );
    }
    return record?.user === user ? record : undefined;
  }

  async #createRecord(user: string): Promise<PartitionOwnerRecord> {
    const record: PartitionOwnerRecord = {
      version: 1,
      user,
      slot: randomBytes(4).toString('hex'),
    };
    await mkdir(this.#directory, { recursive: true });
    writeJsonAtomic(this.#recordPath, record);
    return record;
  }

  async #removeOwner(): Promise<void> {
    this.#scope = CLOSED;
    await rm(this.#recordPath, { force: true }).catch((error: unknown) =>
      this.#log('[browser] removing the partition owner record failed', error),
    );
    await this.#deletePartitions();
  }

  /**
   * Deletes all partitions except those with the prefix. Failed deletions are retried at the next
   * change.
   */
  async #deletePartitions(kept?: string): Promise<void> {
    const folder = join(this.#directory, PARTITIONS_FOLDER);
    let names: readonly string[];
    try {
      names = await readdir(folder);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        this.#log('[browser] listing browser partitions failed', error);
      }
      return;
    }
    const unwanted = names.filter(
      (name) => isAppPartitionName(name) && (kept === undefined || !name.startsWith(kept)),
    );
    if (unwanted.length === 0 || !(await this.#isOwnFolder(folder))) return;
    for (const name of unwanted) {
      await deleteEntry(join(folder, name)).catch((error: unknown) => {
        if (errorCode(error) === 'ENOENT') return;
        this.#log(
          `[browser] could not delete browser partition ${name}; it is no longer handed out and is deleted again at the next start`,
          error,
        );
      });
    }
  }

  /** Returns false if the folder is a link, because deleting from it could destroy other files. */
  async #isOwnFolder(folder: string): Promise<boolean> {
    try {
      const real = join(await realpath(this.#directory), PARTITIONS_FOLDER);
      if ((await lstat(folder)).isDirectory() && (await realpath(folder)) === real) return true;
      this.#log(
        '[browser] the Partitions directory is not a plain directory under sessionData; not deleting from it',
      );
    } catch (error) {
      this.#log('[browser] checking the Partitions directory failed; not deleting from it', error);
    }
    return false;
  }
}

async function deleteEntry(path: string): Promise<void> {
  // `lstat` does not follow links, so only the link is deleted.
  if ((await lstat(path)).isDirectory()) {
    await rm(path, { recursive: true, maxRetries: 4, retryDelay: 250 });
  } else await unlink(path);
}

function parseRecord(text: string): PartitionOwnerRecord | undefined {
  const { version, user, slot } = parseJsonObject(text) ?? {};
  const isHex = (value: unknown, length: number): value is string =>
    typeof value === 'string' && value.length === length && /^[\da-f]+$/.test(value);
  return version === 1 && isHex(user, 64) && isHex(slot, 8) ? { version, user, slot } : undefined;
}
