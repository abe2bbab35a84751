import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { renameWithRetrySync, writeTextAtomic } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import { isRecord } from '../../common/records.ts';
import { PAGE_STORAGE_FILENAME } from '../../harness/index.ts';
import type { DesktopStorageAction, StorageEntry } from '../page-api.ts';

export interface DesktopStorageOptions {
  readonly onError: (
    error: unknown,
    context: 'load-from-disk' | 'async-flush' | 'sync-flush',
  ) => void;
}

/** Delay from the first unsaved change to the save. Later changes do not extend it. */
const SAVE_DELAY_MS = 200;
/** Delay before a failed save is retried, for example on a full disk. It doubles each time. */
const FIRST_RETRY_MS = 1000;
const MAX_RETRY_MS = 60_000;

/**
 * Local storage that all pages of the main window share, whatever their origin. It is kept in one
 * file.
 */
export class DesktopStorageManager {
  readonly #onError: DesktopStorageOptions['onError'];
  #path: string;
  #entries = new Map<string, string>();
  /** Number of the latest change. The file contains all changes up to `#saved`. */
  #changed = 0;
  #saved = 0;
  #timer: NodeJS.Timeout | undefined;
  #retryTimer: NodeJS.Timeout | undefined;
  #retryDelayMs = FIRST_RETRY_MS;
  /**
   * Changes since the file could not be read. They are applied again when it can be read. Undefined
   * if it was read.
   */
  #sinceFailedLoad: DesktopStorageAction[] | undefined;
  #erased = false;

  constructor(profileDirectory: string, { onError }: DesktopStorageOptions) {
    this.#onError = onError;
    this.#path = join(profileDirectory, PAGE_STORAGE_FILENAME);
    this.#load();
  }

  /** Returns the entries in the order in which pages first set them. */
  entries(): readonly StorageEntry[] {
    return [...this.#entries];
  }

  applyAction(action: DesktopStorageAction): void {
    if (this.#erased) return;
    const changed = apply(this.#entries, action);
    if (!changed && !this.#sinceFailedLoad) return;
    this.#sinceFailedLoad?.push(action);
    this.#changed += 1;
    this.#timer ??= setTimeout(() => void this.flush(), SAVE_DELAY_MS);
  }

  /**
   * Call before each launch. Saves pending changes and reads the file again, because a migration
   * may have changed it.
   */
  switchProfile(profileDirectory: string): void {
    this.flushSync();
    this.#erased = false;
    const path = join(profileDirectory, PAGE_STORAGE_FILENAME);
    const unsaved = this.#changed !== this.#saved;
    if (unsaved && path === this.#path) return;
    this.#path = path;
    this.#saved = this.#changed;
    this.#load();
  }

  /**
   * Deletes all entries, and ignores changes until the next `switchProfile`. A save would create
   * the folder again that is about to be deleted.
   */
  erase(): void {
    this.#entries.clear();
    this.#sinceFailedLoad = undefined;
    this.#changed += 1;
    this.flushSync();
    this.#saved = this.#changed;
    this.#erased = true;
  }

  async flush(): Promise<void> {
    if (!this.#beginSave()) return;
    const path = this.#path;
    const changed = this.#changed;
    const temporary = `${path}.${randomUUID()}.tmp`;
    try {
      await writeFile(temporary, this.#prepareFile(), {
        mode: 0o600,
        flag: 'wx',
        flush: true,
      });
      // A later save may have finished first.
      if (changed > this.#saved) {
        renameWithRetrySync(temporary, path);
        this.#saved = changed;
      }
      this.#retryDelayMs = FIRST_RETRY_MS;
    } catch (error) {
      this.#retryLater();
      this.#onError(error, 'async-flush');
    }
    // The file cannot be removed if the folder is read-only.
    await rm(temporary, { force: true }).catch(() => undefined);
  }

  flushSync(): void {
    if (!this.#beginSave()) return;
    try {
      writeTextAtomic(this.#path, this.#prepareFile());
      this.#saved = this.#changed;
      this.#retryDelayMs = FIRST_RETRY_MS;
    } catch (error) {
      this.#retryLater();
      this.#onError(error, 'sync-flush');
    }
  }

  #retryLater(): void {
    clearTimeout(this.#retryTimer);
    // The app may end while a retry is pending.
    this.#retryTimer = setTimeout(() => void this.flush(), this.#retryDelayMs).unref();
    this.#retryDelayMs = Math.min(2 * this.#retryDelayMs, MAX_RETRY_MS);
  }

  #beginSave(): boolean {
    clearTimeout(this.#retryTimer);
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return this.#changed !== this.#saved;
  }

  #prepareFile(): string {
    mkdirSync(dirname(this.#path), { recursive: true });
    if (this.#sinceFailedLoad) this.#recover(this.#sinceFailedLoad);
    return JSON.stringify(Object.fromEntries(this.#entries), null, 2);
  }

  #load(): void {
    try {
      this.#entries = readEntries(this.#path);
      this.#sinceFailedLoad = undefined;
    } catch (error) {
      this.#entries = new Map();
      this.#sinceFailedLoad = [];
      this.#onError(error, 'load-from-disk');
    }
  }

  /**
   * Reads the file again and applies the changes since then. Keeps a damaged file under another
   * name.
   */
  #recover(changes: readonly DesktopStorageAction[]): void {
    try {
      const entries = readEntries(this.#path);
      for (const change of changes) apply(entries, change);
      this.#entries = entries;
    } catch {
      renameSync(this.#path, `${this.#path}.damaged-${Date.now()}`);
    }
    this.#sinceFailedLoad = undefined;
  }
}

export function parseStorageAction(value: unknown): DesktopStorageAction | undefined {
  if (!isRecord(value)) return undefined;
  const { type, key, val } = value;
  if (type === 'clear') return { type };
  if (typeof key !== 'string') return undefined;
  if (type === 'remove') return { type, key };
  return type === 'set' && typeof val === 'string' ? { type, key, val } : undefined;
}

/** Applies a change. Returns false if it changes nothing. */
function apply(entries: Map<string, string>, action: DesktopStorageAction): boolean {
  switch (action.type) {
    case 'set':
      if (entries.get(action.key) === action.val) return false;
      entries.set(action.key, action.val);
      return true;
    case 'remove':
      return entries.delete(action.key);
    case 'clear': {
      const filled = entries.size > 0;
      entries.clear();
      return filled;
    }
  }
}

/**
 * Returns the entries. Accepts any JSON object, because users and older versions may have edited
 * the file.
 */
function readEntries(path: string): Map<string, string> {
  const value: unknown = JSON.parse(readText(path).trim() || '{}');
  if (!isRecord(value)) return new Map();
  return new Map(
    Object.entries(value).map(([key, member]) => [
      key,
      typeof member === 'string' ? member : JSON.stringify(member),
    ]),
  );
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return '';
    throw error;
  }
}
