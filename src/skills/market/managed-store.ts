import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { renameWithRetry } from '../../common/atomic-files.ts';
import { describeError } from '../../common/errors.ts';
import { exists, removeTree, unlessMissing } from '../../common/files.ts';
import { onePerKey } from '../../common/one-per-key.ts';
import { createQueue, type Queue } from '../../common/queue.ts';
import { isSha256, sha256Of } from '../../common/sha256.ts';
import { skillContentHash } from '../archives/content-hash.ts';
import { readSkillArchive } from '../archives/read-skill-archive.ts';
import type { ZipEntry } from '../archives/read-zip.ts';
import { directoryContentHash, writeSkillFolder } from '../archives/skill-folder.ts';
import { type ManagedSkillRecords, readRecords, writeRecords } from './managed-records.ts';
import type { ManagedSkillInstallReason, ManagedSkillRecord } from './records.ts';

const STORE_DIRECTORY = 'plivex-marketplace';
const RECORDS_FILE = 'installed.json';
const SKILLS_DIRECTORY = 'skills';
const MAX_ID_LENGTH = 512;

export interface ManagedSkillInstall {
  readonly skillId: string;
  readonly displayName: string;
  /** Expected hash. May start with "sha256:" and contain upper-case letters. */
  readonly contentHash: string;
  /** ZIP archive. */
  readonly bundle: Uint8Array;
}

export class ManagedSkillInstallError extends Error {
  override readonly name = 'ManagedSkillInstallError';
  readonly reason: ManagedSkillInstallReason;

  constructor(reason: ManagedSkillInstallReason, message: string) {
    super(message);
    this.reason = reason;
  }
}

/** Changes run one at a time, even if several stores use the same folder. */
const mutationQueueOf = onePerKey(createQueue);

/** Stores the installed market skills in the harness's home folder, where the agent finds them. */
export class PlivexManagedSkillStore {
  readonly #recordsPath: string;
  readonly #skillsRoot: string;
  readonly #inTurn: Queue;

  constructor(harnessHome: string) {
    const store = resolve(harnessHome, STORE_DIRECTORY);
    this.#recordsPath = join(store, RECORDS_FILE);
    this.#skillsRoot = join(store, SKILLS_DIRECTORY);
    this.#inTurn = mutationQueueOf(process.platform === 'win32' ? store.toLowerCase() : store);
  }

  /** Returns the folders on this computer, even if the records came from another one. */
  async list(): Promise<readonly ManagedSkillRecord[]> {
    const records = await readRecords(this.#recordsPath);
    return [...records.values()].map((record) => ({
      ...record,
      managedDirectory: this.#folderOf(record.skillId),
    }));
  }

  async get(skillId: string): Promise<ManagedSkillRecord | undefined> {
    return (await this.list()).find((record) => record.skillId === skillId);
  }

  /**
   * Replaces an earlier version, or keeps it on failure. Rejects with a `ManagedSkillInstallError`
   * if the bundle is invalid or the folder belongs to something else.
   */
  install(input: ManagedSkillInstall): Promise<ManagedSkillRecord> {
    return this.#inTurn(() => this.#installNow(input));
  }

  /** Cleans up after changes that were interrupted when the app ended. Call at start. */
  recover(): Promise<void> {
    return this.#inTurn(async () => this.#cleanUp(await readRecords(this.#recordsPath)));
  }

  /** Returns false if the skill was not installed. */
  uninstall(skillId: string): Promise<boolean> {
    return this.#inTurn(() => this.#uninstallNow(skillId));
  }

  async #installNow(input: ManagedSkillInstall): Promise<ManagedSkillRecord> {
    const { skillId, displayName } = input;
    const entries = classified('bundle-invalid', () => {
      assertSkillId(skillId);
      if (displayName.trim() === '') throw new Error('Skill display name is required.');
      return readSkillArchive(input.bundle);
    });
    const contentHash = classified('hash-mismatch', () =>
      assertContentHash(input.contentHash, entries),
    );
    const folder = this.#folderOf(skillId);
    const records = await readRecords(this.#recordsPath);
    await this.#cleanUp(records);
    const isReplaced = await hasReplaceableFolder(folder, records.get(skillId), {
      skillId,
      contentHash,
    });

    await mkdir(this.#skillsRoot, { recursive: true });
    const staging = temporaryPath(folder, 'staging');
    const backup = temporaryPath(folder, 'backup');
    const mark = temporaryPath(folder, 'new');
    const record = {
      skillId,
      displayName,
      contentHash,
      managedDirectory: folder,
      installedAt: new Date().toISOString(),
    };
    await allOrNothing(async (undo) => {
      undo(() => removeTree(staging));
      await writeSkillFolder(staging, entries);
      if (isReplaced) {
        await renameWithRetry(folder, backup);
        undo(() => rename(backup, folder));
      } else {
        await mkdir(mark);
        undo(() => removeTree(mark));
      }
      await renameWithRetry(staging, folder);
      undo(() => removeTree(folder));
      await writeRecords(this.#recordsPath, new Map(records).set(skillId, record));
    });
    for (const path of [backup, mark]) await removeTree(path).catch(() => {});
    return record;
  }

  async #uninstallNow(skillId: string): Promise<boolean> {
    const records = new Map(await readRecords(this.#recordsPath));
    const record = records.get(skillId);
    if (!record) return false;
    assertSkillId(skillId);
    const folder = this.#folderOf(skillId);
    await assertFolderOf(record, folder);
    const removing = temporaryPath(folder, 'removing');
    await allOrNothing(async (undo) => {
      if (await exists(folder)) {
        await renameWithRetry(folder, removing);
        undo(() => rename(removing, folder));
      }
      records.delete(skillId);
      await writeRecords(this.#recordsPath, records);
    });
    await removeTree(removing).catch(() => {});
    return true;
  }

  /** Removes what interrupted changes have left, but restores a skill that has no other copy. */
  async #cleanUp(records: ManagedSkillRecords): Promise<void> {
    const names = (await unlessMissing(readdir(this.#skillsRoot))) ?? [];
    const recorded = new Set([...records.keys()].map((skillId) => this.#folderOf(skillId)));
    for (const name of names.filter((each) => each.startsWith('.'))) {
      const path = join(this.#skillsRoot, name);
      const [, original = '', role] = /^\.([^.]+)\.[^.]+\.(backup|removing|new)$/.exec(name) ?? [];
      const folder = join(this.#skillsRoot, original);
      const isRecorded = recorded.has(folder);
      try {
        if (role === 'new' && !isRecorded) await removeTree(folder);
        const isOnlyCopy = role !== 'new' && isRecorded && !(await exists(folder));
        await (isOnlyCopy ? renameWithRetry(path, folder) : removeTree(path));
      } catch {
        // The next change tries again.
      }
    }
  }

  #folderOf(skillId: string): string {
    return join(this.#skillsRoot, sha256Of(skillId));
  }
}

/**
 * Returns true if there is a folder that the new version may replace. Without a record, this is
 * only the case if the folder contains the same version, because the app ended before it wrote the
 * record.
 */
async function hasReplaceableFolder(
  folder: string,
  record: ManagedSkillRecord | undefined,
  { skillId, contentHash }: Pick<ManagedSkillRecord, 'skillId' | 'contentHash'>,
): Promise<boolean> {
  if (record) await assertFolderOf(record, folder);
  if (!(await exists(folder))) return false;
  if (record) return true;
  const existingHash = await directoryContentHash(folder).catch(() => undefined);
  if (existingHash === contentHash) return true;
  throw new ManagedSkillInstallError(
    'directory-conflict',
    `Refusing to replace untracked managed Skill directory for ${skillId}.`,
  );
}

/**
 * Returns a unique hidden path next to the folder. An empty folder with the role "new" marks a first
 * installation that has no record yet.
 */
function temporaryPath(folder: string, role: 'staging' | 'backup' | 'removing' | 'new'): string {
  return join(dirname(folder), `.${basename(folder)}.${randomUUID()}.${role}`);
}

/** If the work fails, runs its undo steps in reverse order. */
async function allOrNothing(
  work: (undo: (step: () => Promise<void>) => void) => Promise<void>,
): Promise<void> {
  const steps: (() => Promise<void>)[] = [];
  try {
    await work((step) => steps.unshift(step));
  } catch (error) {
    for (const step of steps) await step().catch(() => {});
    throw error;
  }
}

function classified<Value>(reason: ManagedSkillInstallReason, check: () => Value): Value {
  try {
    return check();
  } catch (error) {
    throw new ManagedSkillInstallError(reason, describeError(error));
  }
}

function assertSkillId(skillId: string): void {
  if (skillId === '' || skillId.length > MAX_ID_LENGTH || /[\0\r\n]/.test(skillId)) {
    throw new Error('Skill ID is invalid.');
  }
}

/**
 * Throws if the record names another existing folder. A missing one is accepted: the records may
 * come from another computer.
 */
async function assertFolderOf(
  { skillId, managedDirectory }: ManagedSkillRecord,
  folder: string,
): Promise<void> {
  if (managedDirectory === folder || !(await exists(managedDirectory))) return;
  const message = `Managed Skill record for ${skillId} has an unexpected directory.`;
  throw new ManagedSkillInstallError('directory-conflict', message);
}

/** Returns the hash of the files in the form for the records. */
function assertContentHash(expected: string, entries: readonly ZipEntry[]): string {
  const digits = expected.replace(/^sha256:/, '').toLowerCase();
  if (!isSha256(digits)) throw new Error('Skill contentHash must be a SHA-256 hex digest.');
  if (skillContentHash(entries.filter(({ isDirectory }) => !isDirectory)) !== digits) {
    throw new Error('Downloaded Skill bundle did not match its contentHash.');
  }
  return digits;
}
