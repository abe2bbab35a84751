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

/** Which partitions guests may use now. */
export type PartitionScope =
  | { readonly kind: 'closed' }
  /** None that outlives its page. */
  | { readonly kind: 'ephemeral' }
  | ({ readonly kind: 'persistent' } & PartitionOwner);

interface PartitionOwnerRecord {
  readonly version: 1;
  readonly user: string;
  /** New at each sign-in that is not the same user's. */
  readonly slot: string;
}

/** A message, and the failure that it tells of. */
export type PartitionLog = (message: string, error?: unknown) => void;

const CLOSED: PartitionScope = { kind: 'closed' };

/** Keeps on the disk what one user's guests leave there, and deletes everybody else's. */
export class BrowserPartitionStore {
  readonly #directory: string;
  readonly #log: PartitionLog;
  #scope: PartitionScope = CLOSED;
  /** Changes of the owner, one after the other. */
  readonly #inTurn = createQueue();

  /** The record and the partitions lie in the directory. */
  constructor(directory: string, log: PartitionLog) {
    this.#directory = directory;
    this.#log = log;
  }

  /** Once every change that has begun is done. */
  scope(): Promise<PartitionScope> {
    return this.#inTurn(async () => this.#scope);
  }

  /** The same user as before keeps their logins. Rejects when that cannot be remembered. */
  adopt(identity: BrowserIdentity): Promise<PartitionScope> {
    return this.#inTurn(async () => {
      if (identity.kind !== 'user') {
        await this.#disown();
        if (identity.kind === 'unknown-user') this.#scope = { kind: 'ephemeral' };
        return this.#scope;
      }
      this.#scope = CLOSED;
      const user = browserUserKey(identity.id);
      const { slot } = (await this.#recordOf(user)) ?? (await this.#begin(user));
      const prefix = ownedPrefix(user, slot);
      this.#scope = { kind: 'persistent', prefix, slot };
      await this.#sweep(prefix);
      return this.#scope;
    });
  }

  forget(): Promise<void> {
    return this.#inTurn(() => this.#disown());
  }

  get #recordPath(): string {
    return join(this.#directory, 'sidebar-browser-partitions.json');
  }

  async #recordOf(user: string): Promise<PartitionOwnerRecord | undefined> {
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

  async #begin(user: string): Promise<PartitionOwnerRecord> {
    const record: PartitionOwnerRecord = {
      version: 1,
      user,
      slot: randomBytes(4).toString('hex'),
    };
    await mkdir(this.#directory, { recursive: true });
    writeJsonAtomic(this.#recordPath, record);
    return record;
  }

  async #disown(): Promise<void> {
    this.#scope = CLOSED;
    await rm(this.#recordPath, { force: true }).catch((error: unknown) =>
      this.#log('[browser] removing the partition owner record failed', error),
    );
    await this.#sweep();
  }

  /** Deletes all partitions but those of the prefix. What resists is tried again at the next change. */
  async #sweep(kept?: string): Promise<void> {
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
    const doomed = names.filter(
      (name) => isAppPartitionName(name) && (kept === undefined || !name.startsWith(kept)),
    );
    if (doomed.length === 0 || !(await this.#mayDeleteFrom(folder))) return;
    for (const name of doomed) {
      await deleteEntry(join(folder, name)).catch((error: unknown) => {
        if (errorCode(error) === 'ENOENT') return;
        this.#log(
          `[browser] could not delete browser partition ${name}; it is no longer handed out and is deleted again at the next start`,
          error,
        );
      });
    }
  }

  /** A link there would have us delete in somebody else's folder. */
  async #mayDeleteFrom(folder: string): Promise<boolean> {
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
  // Of a link this is told of the link itself.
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
