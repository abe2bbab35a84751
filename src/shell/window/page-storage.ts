import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { renameWithRetrySync, writeTextAtomic } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import { isRecord } from '../../common/records.ts';
import { PAGE_STORAGE_FILENAME } from '../../harness/index.ts';
import type { DesktopStorageAction, StorageEntry } from '../channels.ts';

export interface DesktopStorageOptions {
  readonly onError: (
    error: unknown,
    context: 'load-from-disk' | 'async-flush' | 'sync-flush',
  ) => void;
}

/** Delay from the first unsaved change to its save, which later changes do not prolong. */
const SAVE_DELAY_MS = 200;

/** The local storage that all pages of the main window share, whatever their origin, in one file. */
export class DesktopStorageManager {
  readonly #onError: DesktopStorageOptions['onError'];
  #path: string;
  #entries = new Map<string, string>();
  /** Every change has a number; what is on disk holds all changes up to `#saved`. */
  #changed = 0;
  #saved = 0;
  #timer: NodeJS.Timeout | undefined;
  /** Set when the file could not be read: what has changed since, to be done again on its entries. */
  #sinceFailedLoad: DesktopStorageAction[] | undefined;
  #erased = false;

  constructor(profileDirectory: string, { onError }: DesktopStorageOptions) {
    this.#onError = onError;
    this.#path = join(profileDirectory, PAGE_STORAGE_FILENAME);
    this.#load();
  }

  /** In the order in which the pages first set them. */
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

  /** Before each launch: what the home's maintenance changed is read, what is unsaved is written. */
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
   * Forgets everything, and until the next `switchProfile` also every change that a page still
   * makes: a save would bring back the folder that is about to be deleted.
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
      await writeFile(temporary, this.#prepareFile(), { mode: 0o600, flag: 'wx' });
      // A save that began later may be on disk already.
      if (changed > this.#saved) {
        renameWithRetrySync(temporary, path);
        this.#saved = changed;
      }
    } catch (error) {
      this.#onError(error, 'async-flush');
    }
    // Where nothing can be written, nothing can be deleted either.
    await rm(temporary, { force: true }).catch(() => undefined);
  }

  flushSync(): void {
    if (!this.#beginSave()) return;
    try {
      writeTextAtomic(this.#path, this.#prepareFile());
      this.#saved = this.#changed;
    } catch (error) {
      this.#onError(error, 'sync-flush');
    }
  }

  #beginSave(): boolean {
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

  /** The file may be readable by now; a damaged one is kept beside the new one. */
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

/** Answers whether anything is different now. */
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

/** A person or an older version may have written anything into the file. */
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
