import { mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { writeJsonAtomic } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import { readIfPresent } from '../../common/files.ts';
import { createQueue } from '../../common/queue.ts';
import { parseJsonObject } from '../../common/records.ts';
import { sha256Of } from '../../common/sha256.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { AgentBrowserLog } from '../log.ts';

/** A user in an organization. The same user has separate settings in another organization. */
export interface SettingsOwner {
  readonly userId: string;
  readonly organizationId: string | null;
}

/** Options that all stores of settings share. */
export interface OwnerSettingsOptions {
  readonly directory: string;
  /** Returns undefined if no user is signed in. */
  readonly owner: () => SettingsOwner | undefined;
  readonly log: AgentBrowserLog;
  readonly now?: () => number;
}

export interface OwnerDocumentOptions<Value> extends OwnerSettingsOptions {
  /** Prefix of the file names. */
  readonly name: string;
  /** The value for an owner without a usable file. */
  readonly empty: Value;
  readonly parse: (stored: Readonly<Record<string, unknown>>) => Value | undefined;
  /** Returns the value as members of the stored JSON object. */
  readonly serialize: (value: Value) => Readonly<Record<string, unknown>>;
  /** Texts for the log. */
  readonly wording: {
    readonly subject: string;
    readonly unreadable: string;
    readonly movedAside: string;
  };
}

/** Stores one value per owner, each in its own small file. */
export interface OwnerDocument<Value> {
  read(owner: SettingsOwner): Promise<Value>;
  /**
   * Changes the value of the current owner. Changes run one after another, and each applies to the
   * user who is signed in when it starts. Rejects with an `OwnerSignedOutError` if no user is signed
   * in, and with another error if the file cannot be read or written.
   */
  mutate<Result>(change: (current: Value) => Change<Value, Result>): Promise<Result>;
  /** Called after each change, and when the settings of another owner apply. */
  onChange(listener: () => void): Unsubscribe;
  /** Call when a user may have signed in or out. */
  ownerChanged(): void;
}

/** Result of a change. Without `next`, the stored value stays the same. */
export interface Change<Value, Result> {
  readonly next?: Value;
  readonly value: Result;
}

export class OwnerSignedOutError extends Error {
  override readonly name = 'OwnerSignedOutError';
  readonly code = 'signed-out';

  constructor() {
    super('this setting needs a signed-in user');
  }
}

interface Content<Value> {
  readonly value: Value;
  /** True if the file exists but cannot be read. It must not be overwritten. */
  readonly isUnreadable: boolean;
}

const VERSION = 1;

export function createOwnerDocument<Value>(
  options: OwnerDocumentOptions<Value>,
): OwnerDocument<Value> {
  const { directory, name, empty, parse, serialize, wording, log, now = Date.now } = options;
  const changed = createSignal<[]>((error) =>
    log(`${wording.subject} change listener failed`, errorClassOf(error)),
  );
  let cached: { readonly key: string; readonly content: Promise<Content<Value>> } | undefined;
  let announcedKey: string | undefined;
  const changes = createQueue();

  const pathOf = (key: string) => join(directory, `${name}-${ownerFileDigest(key)}.json`);

  async function load(path: string, owner: SettingsOwner): Promise<Content<Value>> {
    let text: string | undefined;
    try {
      text = await readIfPresent(path);
    } catch (error) {
      log(wording.unreadable, errorClassOf(error));
      return { value: empty, isUnreadable: true };
    }
    if (text === undefined) return { value: empty, isUnreadable: false };
    const stored = parseJsonObject(text);
    const usable = stored?.version === VERSION && isDeepStrictEqual(stored.owner, owner);
    const value = usable ? parse(stored) : undefined;
    if (value !== undefined) return { value, isUnreadable: false };
    try {
      await rename(path, `${path}.corrupt-${now()}`);
      log(wording.movedAside);
      return { value: empty, isUnreadable: false };
    } catch (error) {
      log(
        `${wording.subject} file was unreadable and could not be moved aside`,
        errorClassOf(error),
      );
      return { value: empty, isUnreadable: true };
    }
  }

  function contentFor(owner: SettingsOwner): Promise<Content<Value>> {
    const key = ownerKeyOf(owner);
    if (cached?.key === key) return cached.content;
    const entry = { key, content: load(pathOf(key), owner) };
    cached = entry;
    void entry.content.then(({ isUnreadable }) => {
      // The next call tries to read the file again.
      if (isUnreadable && cached === entry) cached = undefined;
    });
    return entry.content;
  }

  async function run<Result>(change: (current: Value) => Change<Value, Result>): Promise<Result> {
    const owner = options.owner();
    if (!owner) throw new OwnerSignedOutError();
    const content = await contentFor(owner);
    if (content.isUnreadable) throw new Error('the stored settings cannot be read');
    const { next, value } = change(content.value);
    if (next === undefined) return value;
    const key = ownerKeyOf(owner);
    await mkdir(directory, { recursive: true, mode: 0o700 });
    writeJsonAtomic(pathOf(key), { version: VERSION, owner, ...serialize(next) });
    if (cached?.key === key) {
      cached = { key, content: Promise.resolve({ value: next, isUnreadable: false }) };
    }
    changed.emit();
    return value;
  }

  return Object.freeze<OwnerDocument<Value>>({
    read: async (owner) => (await contentFor(owner)).value,
    mutate: (change) => changes(() => run(change)),
    onChange: changed.subscribe,
    ownerChanged() {
      const owner = options.owner();
      const key = owner && ownerKeyOf(owner);
      if (key === announcedKey) return;
      announcedKey = key;
      // A sign-out can delete all files.
      cached = undefined;
      changed.emit();
    },
  });
}

function ownerKeyOf({ userId, organizationId }: SettingsOwner): string {
  return JSON.stringify([userId, organizationId]);
}

function ownerFileDigest(ownerKey: string): string {
  return sha256Of(ownerKey).slice(0, 32);
}

/** Turns the errors of a change into results for a page, and logs them. */
export async function toChangeResult<Result>(
  change: Promise<Result>,
  log: AgentBrowserLog,
  operation: string,
): Promise<Result | { readonly ok: false; readonly code: 'signed-out' | 'unavailable' }> {
  try {
    return await change;
  } catch (error) {
    if (error instanceof OwnerSignedOutError) return { ok: false, code: error.code };
    log(`${operation} failed`, errorClassOf(error));
    return { ok: false, code: 'unavailable' };
  }
}
