import { rename } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { writeFileDurably } from '../../common/atomic-files.ts';
import { describeError, errorCodeOrUnknown } from '../../common/errors.ts';
import { readIfPresent } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { createQueue } from '../../common/queue.ts';
import { isRecord, nonEmptyText, parseEach, parseJson } from '../../common/records.ts';

/** Connects one of the user's assistants to the one in the workspace that it was uploaded to. */
export interface UploadLink {
  /** Id on the server. */
  readonly workspaceAssistantId: string;
  /** Version that this computer has uploaded last. Null if the server did not return one. */
  readonly contentUpdatedAt: string | null;
  /** Hashes of the fields of later versions that were sent without a response. */
  readonly unconfirmedHashes?: readonly string[] | undefined;
  /** Ids of the materials in Team Space, by their keys from `materialKey`. */
  readonly materials: ReadonlyMap<string, string>;
  /** Time of the last upload. 0 for a copy of a workspace assistant that was never uploaded. */
  readonly uploadedAt: number;
}

/** One of the user's own skills that this computer has published in the market. */
export interface PublishedSkill {
  readonly marketId: string;
  readonly contentHash: string;
  readonly category?: string;
}

/** An assistant that was sent to the server without a response, so that it may exist there. */
export interface PendingCreate {
  readonly name: string;
  /** Hash of the other fields. Earlier versions of the app did not store it. */
  readonly contentHash?: string;
  /**
   * Ids of the assistants that the workspace had before, so that none of them can be this one.
   * Earlier versions of the app did not store them.
   */
  readonly existingIds?: readonly string[];
  /** Id of the assistant, if it was found after a colleague had changed it. */
  readonly foundId?: string;
}

/** The version of a file that this computer has sent to Team Space last. */
export interface SentVersion {
  readonly sha256: string;
  /** Hash of the version that it replaces. Set until the server has confirmed the upload. */
  readonly replaces?: string | undefined;
}

/** Files that this computer has sent to Team Space, by their ids there. */
export type SentFiles = ReadonlyMap<string, SentVersion>;

/** Remembers earlier uploads for each workspace, by its slug. Changes are made one at a time. */
export interface UploadLinks {
  get(slug: string, assistantId: string): Promise<UploadLink | undefined>;
  /** Returns the links of the user's other assistants. */
  linksOfOthers(slug: string, assistantId: string): Promise<readonly UploadLink[]>;
  /** Replaces an assistant's link, and removes its pending create. */
  put(slug: string, assistantId: string, link: UploadLink): Promise<void>;
  /** Returns the ids of an assistant's materials in Team Space, even if no upload has succeeded. */
  materials(slug: string, assistantId: string): Promise<ReadonlyMap<string, string>>;
  putMaterial(slug: string, assistantId: string, key: string, nodeId: string): Promise<void>;
  sentFiles(slug: string): Promise<SentFiles>;
  putSentFiles(slug: string, files: SentFiles): Promise<void>;
  uploadedIds(slug: string): Promise<readonly string[]>;
  /** Returns the published skills by their names. */
  publishedSkills(slug: string): Promise<ReadonlyMap<string, PublishedSkill>>;
  putPublishedSkill(slug: string, name: string, skill: PublishedSkill): Promise<void>;
  /** Call when the market no longer has the skill. */
  forgetPublishedSkill(slug: string, marketId: string): Promise<void>;
  pendingCreate(slug: string, assistantId: string): Promise<PendingCreate | undefined>;
  setPendingCreate(slug: string, assistantId: string, pending?: PendingCreate): Promise<void>;
}

/** The file is valid JSON, but not in the expected format. A newer version may have written it. */
export class UploadLinksUnreadableError extends Error {
  override readonly name = 'UploadLinksUnreadableError';

  constructor(detail: string) {
    super(`the upload links file is not one this version reads (${detail}); it is left as it is`);
  }
}

type BySlug<Entry> = Map<string, Map<string, Entry>>;

interface Table {
  readonly links: BySlug<UploadLink>;
  readonly published: BySlug<PublishedSkill>;
  readonly pendingCreates: BySlug<PendingCreate>;
  /** Materials of assistants whose first upload has not succeeded. */
  readonly unfinished: BySlug<ReadonlyMap<string, string>>;
  /** Hashes of the sent files. */
  readonly contents: BySlug<string>;
  /** Hashes of the versions that files had before an upload that is not confirmed yet. */
  readonly replaced: BySlug<string>;
}

const ASSISTANT_UPLOAD_LINKS_FILE = 'assistant-upload-links.json';
const VERSION = 1;
const ATTEMPTS = 5;

export function createUploadLinks(userData: string, log: Log): UploadLinks {
  const path = join(userData, ASSISTANT_UPLOAD_LINKS_FILE);
  const inTurn = createQueue();

  async function load(): Promise<Table> {
    let text: string | undefined;
    try {
      text = await retryWhileLocked(() => readIfPresent(path));
    } catch (error) {
      throw new Error(`could not read the upload links (${describeError(error)})`);
    }
    if (text === undefined) return emptyTable();
    const json = parseJson(text);
    if (json) return parseTable(json.value);
    const aside = `${path}.unreadable-${Date.now()}`;
    try {
      await retryWhileLocked(() => rename(path, aside));
    } catch (error) {
      const reason = describeError(error);
      throw new Error(`the upload links are not JSON and could not be moved aside (${reason})`);
    }
    log(`the upload links file was not JSON; moved it to ${basename(aside)}`);
    return emptyTable();
  }

  const query = <Result>(select: (table: Table) => Result) =>
    inTurn(async () => select(await load()));

  /** Writes the file, unless the update returns false because nothing has changed. */
  const change = (update: (table: Table) => unknown) =>
    inTurn(async () => {
      const table = await load();
      if (update(table) === false) return;
      await retryWhileLocked(() => writeFileDurably(path, `${format(table)}\n`));
    });

  return Object.freeze<UploadLinks>({
    get: (slug, id) => query(({ links }) => links.get(slug)?.get(id)),
    linksOfOthers: (slug, id) =>
      query(({ links }) =>
        [...(links.get(slug) ?? [])].filter(([other]) => other !== id).map(([, link]) => link),
      ),
    put: (slug, id, link) =>
      change(({ links, unfinished, pendingCreates }) => {
        entriesOf(links, slug).set(id, link);
        for (const table of [unfinished, pendingCreates]) table.get(slug)?.delete(id);
      }),
    materials: (slug, id) => query((table) => materialsIn(table, slug, id)),
    putMaterial: (slug, id, key, nodeId) =>
      change((table) => {
        const known = materialsIn(table, slug, id);
        if (known.get(key) === nodeId) return false;
        const materials = new Map(known).set(key, nodeId);
        const links = entriesOf(table.links, slug);
        const link = links.get(id);
        return link
          ? links.set(id, { ...link, materials })
          : entriesOf(table.unfinished, slug).set(id, materials);
      }),
    sentFiles: (slug) =>
      query(({ contents, replaced }) => {
        const former = replaced.get(slug);
        const sent = [...(contents.get(slug) ?? [])];
        return new Map(sent.map(([id, sha256]) => [id, { sha256, replaces: former?.get(id) }]));
      }),
    putSentFiles: (slug, files) =>
      change(({ contents, replaced }) => {
        const sent = entriesOf(contents, slug);
        const former = entriesOf(replaced, slug);
        const changed = [...files].filter(
          ([id, { sha256, replaces }]) => sent.get(id) !== sha256 || former.get(id) !== replaces,
        );
        for (const [id, { sha256, replaces }] of changed) {
          sent.set(id, sha256);
          if (replaces === undefined) former.delete(id);
          else former.set(id, replaces);
        }
        return changed.length > 0;
      }),
    uploadedIds: (slug) =>
      query(({ links }) =>
        [...(links.get(slug) ?? [])].filter(([, link]) => link.uploadedAt > 0).map(([id]) => id),
      ),
    publishedSkills: (slug) => query(({ published }) => published.get(slug) ?? new Map()),
    putPublishedSkill: (slug, name, skill) =>
      change(({ published }) => entriesOf(published, slug).set(name, skill)),
    forgetPublishedSkill: (slug, marketId) =>
      change(({ published }) => {
        const skills = entriesOf(published, slug);
        const gone = [...skills].filter(([, skill]) => skill.marketId === marketId);
        return gone.map(([name]) => skills.delete(name)).length > 0;
      }),
    pendingCreate: (slug, id) => query(({ pendingCreates }) => pendingCreates.get(slug)?.get(id)),
    setPendingCreate: (slug, id, pending) =>
      change(({ pendingCreates }) => {
        const entries = entriesOf(pendingCreates, slug);
        return pending ? entries.set(id, pending) : entries.delete(id);
      }),
  });
}

function materialsIn({ links, unfinished }: Table, slug: string, id: string) {
  const link = links.get(slug)?.get(id);
  return link?.materials ?? unfinished.get(slug)?.get(id) ?? new Map<string, string>();
}

function entriesOf<Entry>(table: BySlug<Entry>, slug: string): Map<string, Entry> {
  const entries = table.get(slug) ?? new Map<string, Entry>();
  table.set(slug, entries);
  return entries;
}

/** Repeats a step that a virus scanner prevents, which locks files for a moment. */
async function retryWhileLocked<Result>(step: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await step();
    } catch (error) {
      const isLocked = ['EPERM', 'EBUSY', 'EACCES'].includes(errorCodeOrUnknown(error));
      if (!isLocked || attempt === ATTEMPTS) throw error;
    }
    await delay(50 * attempt);
  }
}

function emptyTable(): Table {
  return {
    links: new Map(),
    published: new Map(),
    pendingCreates: new Map(),
    unfinished: new Map(),
    contents: new Map(),
    replaced: new Map(),
  };
}

function format(table: Table): string {
  const plain = (_: string, value: unknown) =>
    value instanceof Map ? Object.fromEntries(value) : value;
  return JSON.stringify({ version: VERSION, ...table }, plain);
}

/** Leaves out invalid entries. Throws if the file has another format. */
function parseTable(value: unknown): Table {
  if (!isRecord(value)) throw new UploadLinksUnreadableError('not an object');
  const { version = null, links, published, pendingCreates, unfinished } = value;
  if (version !== VERSION) {
    throw new UploadLinksUnreadableError(`version ${JSON.stringify(version)}`);
  }
  if (!isRecord(links)) throw new UploadLinksUnreadableError('no links table');
  return {
    links: parseBySlug(links, parseLink),
    published: parseBySlug(published, parsePublished),
    pendingCreates: parseBySlug(pendingCreates, parsePending),
    unfinished: parseBySlug(unfinished, parseTexts),
    contents: parseEntries(value.contents, parseTexts),
    replaced: parseEntries(value.replaced, parseTexts),
  };
}

function parseTexts(value: unknown): Map<string, string> {
  return parseEntries(value, nonEmptyText);
}

function parseBySlug<Entry>(
  value: unknown,
  parse: (value: Readonly<Record<string, unknown>>) => Entry | undefined,
): BySlug<Entry> {
  return parseEntries(value, (entries) =>
    parseEntries(entries, (entry) => (isRecord(entry) ? parse(entry) : undefined)),
  );
}

function parseEntries<Entry>(
  value: unknown,
  parse: (value: unknown) => Entry | undefined,
): Map<string, Entry> {
  const entries = new Map<string, Entry>();
  for (const [key, entry] of Object.entries(isRecord(value) ? value : {})) {
    const parsed = parse(entry);
    if (parsed !== undefined) entries.set(key, parsed);
  }
  return entries;
}

function parseLink(value: Readonly<Record<string, unknown>>): UploadLink | undefined {
  const workspaceAssistantId = nonEmptyText(value.workspaceAssistantId);
  if (!workspaceAssistantId) return undefined;
  const unconfirmedHashes = parseEach(value.unconfirmedHashes, nonEmptyText);
  return {
    workspaceAssistantId,
    contentUpdatedAt: nonEmptyText(value.contentUpdatedAt) ?? null,
    ...(unconfirmedHashes && { unconfirmedHashes }),
    materials: parseTexts(value.materials),
    uploadedAt: timeOf(value.uploadedAt) ?? 0,
  };
}

function parsePublished(value: Readonly<Record<string, unknown>>): PublishedSkill | undefined {
  const marketId = nonEmptyText(value.marketId);
  const contentHash = nonEmptyText(value.contentHash);
  const category = nonEmptyText(value.category);
  return marketId && contentHash
    ? { marketId, contentHash, ...(category && { category }) }
    : undefined;
}

function parsePending(value: Readonly<Record<string, unknown>>): PendingCreate | undefined {
  const name = nonEmptyText(value.name);
  const contentHash = nonEmptyText(value.contentHash);
  const existingIds = parseEach(value.existingIds, nonEmptyText);
  const foundId = nonEmptyText(value.foundId);
  if (!name) return undefined;
  return {
    name,
    ...(contentHash && { contentHash }),
    ...(existingIds && { existingIds }),
    ...(foundId && { foundId }),
  };
}

function timeOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isSafeInteger(value) ? value : undefined;
}
