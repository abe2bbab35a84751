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

/** One person in one organization. The same person in another has other settings. */
export interface SettingsOwner {
  readonly userId: string;
  readonly organizationId: string | null;
}

/** What each store of settings is built with. */
export interface OwnerSettingsOptions {
  readonly directory: string;
  /** Nothing while nobody is signed in. */
  readonly owner: () => SettingsOwner | undefined;
  readonly log: AgentBrowserLog;
  readonly now?: () => number;
}

export interface OwnerDocumentOptions<Value> extends OwnerSettingsOptions {
  /** The beginning of the file's name. */
  readonly name: string;
  /** Holds while an owner has no file that can be used. */
  readonly empty: Value;
  readonly parse: (stored: Readonly<Record<string, unknown>>) => Value | undefined;
  /** The value as members of the stored object. */
  readonly serialize: (value: Value) => Readonly<Record<string, unknown>>;
  /** What the log calls the settings, and says when their file is of no use. */
  readonly wording: {
    readonly subject: string;
    readonly unreadable: string;
    readonly movedAside: string;
  };
}

/** One small file for each owner. */
export interface OwnerDocument<Value> {
  read(owner: SettingsOwner): Promise<Value>;
  /**
   * Changes run one after another, each for whoever is signed in when its turn comes. Rejects with an
   * `OwnerSignedOutError` when nobody is, and when the file cannot be read or written.
   */
  mutate<Answer>(change: (current: Value) => Change<Value, Answer>): Promise<Answer>;
  /** After each write, and when the settings of somebody else apply. */
  onChange(listener: () => void): Unsubscribe;
  /** To be called whenever somebody may have signed in or out. */
  ownerChanged(): void;
}

/** Without `next` everything stays as it is. */
export interface Change<Value, Answer> {
  readonly next?: Value;
  readonly value: Answer;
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
  /** The file holds something that nobody could read. It must not be replaced unseen. */
  readonly hidden: boolean;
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
  let announced: string | undefined;
  const inTurn = createQueue();

  const pathOf = (key: string) => join(directory, `${name}-${ownerFileDigest(key)}.json`);

  async function load(path: string, owner: SettingsOwner): Promise<Content<Value>> {
    let text: string | undefined;
    try {
      text = await readIfPresent(path);
    } catch (error) {
      log(wording.unreadable, errorClassOf(error));
      return { value: empty, hidden: true };
    }
    if (text === undefined) return { value: empty, hidden: false };
    const stored = parseJsonObject(text);
    const usable = stored?.version === VERSION && isDeepStrictEqual(stored.owner, owner);
    const value = usable ? parse(stored) : undefined;
    if (value !== undefined) return { value, hidden: false };
    try {
      await rename(path, `${path}.corrupt-${now()}`);
      log(wording.movedAside);
      return { value: empty, hidden: false };
    } catch (error) {
      log(
        `${wording.subject} file was unreadable and could not be moved aside`,
        errorClassOf(error),
      );
      return { value: empty, hidden: true };
    }
  }

  function contentFor(owner: SettingsOwner): Promise<Content<Value>> {
    const key = ownerKeyOf(owner);
    if (cached?.key === key) return cached.content;
    const entry = { key, content: load(pathOf(key), owner) };
    cached = entry;
    void entry.content.then(({ hidden }) => {
      // The next one who asks tries again.
      if (hidden && cached === entry) cached = undefined;
    });
    return entry.content;
  }

  async function run<Answer>(change: (current: Value) => Change<Value, Answer>): Promise<Answer> {
    const owner = options.owner();
    if (!owner) throw new OwnerSignedOutError();
    const content = await contentFor(owner);
    if (content.hidden) throw new Error('the stored settings cannot be read');
    const { next, value } = change(content.value);
    if (next === undefined) return value;
    const key = ownerKeyOf(owner);
    await mkdir(directory, { recursive: true, mode: 0o700 });
    writeJsonAtomic(pathOf(key), { version: VERSION, owner, ...serialize(next) });
    if (cached?.key === key) {
      cached = { key, content: Promise.resolve({ value: next, hidden: false }) };
    }
    changed.emit();
    return value;
  }

  return Object.freeze<OwnerDocument<Value>>({
    read: async (owner) => (await contentFor(owner)).value,
    mutate: (change) => inTurn(() => run(change)),
    onChange: changed.subscribe,
    ownerChanged() {
      const owner = options.owner();
      const key = owner && ownerKeyOf(owner);
      if (key === announced) return;
      announced = key;
      // Whoever signs out may have all files deleted.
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

/** A change's answer for whoever cannot catch errors. */
export async function toChangeResult<Answer>(
  change: Promise<Answer>,
  log: AgentBrowserLog,
  what: string,
): Promise<Answer | { readonly ok: false; readonly code: 'signed-out' | 'unavailable' }> {
  try {
    return await change;
  } catch (error) {
    if (error instanceof OwnerSignedOutError) return { ok: false, code: error.code };
    log(`${what} failed`, errorClassOf(error));
    return { ok: false, code: 'unavailable' };
  }
}
