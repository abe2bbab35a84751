import type { Dirent, Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorClassOf, errorCode } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { sha256Of, sha256OfFile } from '../../common/sha256.ts';
import type { MyFilesService } from '../../library/contracts.ts';
import { isSkippedInDrop, MAX_DROP_DEPTH } from '../../library/index.ts';
import type { MyFileNode } from '../../library/records.ts';
import { compareCodeUnits } from '../archives/content-hash.ts';
import { MAX_SYNCED_FILE_BYTES } from '../materials/records.ts';
import type { SentContents, UploadLink } from './links.ts';
import { createNodeTree, type NodeTree } from './node-tree.ts';
import type { Amount } from './records.ts';
import { materialKey, type UploadMaterial } from './source-record.ts';
import { createTargetNames } from './target-names.ts';

/** What one material holds, as an upload would send it. */
export type MaterialSurvey =
  | { readonly kind: 'files'; readonly name: string; readonly files: readonly SurveyedFile[] }
  /** `folder` is the path of a subfolder that cannot be opened. */
  | { readonly kind: 'missing'; readonly folder?: string }
  | { readonly kind: 'too-many-files'; readonly count: number }
  | { readonly kind: 'unavailable' };

export interface SurveyedFile {
  /** The names that lead to it from the material on; none when it is the material itself. */
  readonly segments: readonly string[];
  /** The same as Team Space will have them. */
  readonly target: readonly string[];
  readonly size: number;
  readonly origin:
    | { readonly kind: 'local'; readonly path: string; readonly sha256: string | undefined }
    | { readonly kind: 'my-files'; readonly node: MyFileNode };
}

/** By the material's key, where each has one. */
export interface MaterialFacts {
  readonly surveys: ReadonlyMap<string, MaterialSurvey>;
  /** Absent when nobody can tell what is there now. */
  readonly teamSpace?: TeamSpaceFacts;
  /** What an upload would send. */
  readonly pending: ReadonlyMap<string, Amount>;
  /** Changes with what a material holds. */
  readonly revisions: ReadonlyMap<string, string>;
}

export interface TeamSpaceFacts {
  readonly remainingBytes: number;
  readonly maxFileBytes: number;
  readonly tree: NodeTree;
}

export interface SurveySpaces {
  readonly teamSpace: Pick<MyFilesService, 'list'>;
  readonly myFiles: Pick<MyFilesService, 'list'>;
}

type FoundFile = Omit<SurveyedFile, 'target'>;

const MAX_UPLOAD_FOLDER_FILES = 500;
/** Colleagues never get larger files, even if Team Space accepts them. */
const MAX_UPLOAD_FILE_BYTES = MAX_SYNCED_FILE_BYTES;
/** Folders of the operating system at the top of a drive. Users cannot open them. */
const SYSTEM_FOLDERS: readonly string[] = ['lost+found', 'System Volume Information'];

export async function surveyMaterials(
  materials: readonly UploadMaterial[],
  spaces: SurveySpaces,
  { link, contents }: { readonly link: UploadLink | undefined; readonly contents: SentContents },
  log: Log,
): Promise<MaterialFacts> {
  const wanted = materials.filter(({ source, purpose }) => source !== 'team-space' && purpose);
  const surveys = new Map<string, MaterialSurvey>();
  const nothing = { pending: new Map(), revisions: new Map() };
  if (wanted.length === 0) return { surveys, ...nothing };

  const [team, mine] = await Promise.all([
    spaces.teamSpace.list(),
    wanted.some(({ source }) => source === 'my-files') ? spaces.myFiles.list() : undefined,
  ]);
  const myTree = mine?.kind === 'live' ? createNodeTree(mine.listing.nodes) : undefined;
  const usage = team.kind === 'live' ? team.listing.usage : undefined;
  const maxFileBytes = Math.min(
    usage?.maxFileBytes || MAX_UPLOAD_FILE_BYTES,
    MAX_UPLOAD_FILE_BYTES,
  );
  for (const material of wanted) {
    const survey =
      material.source === 'local'
        ? await surveyLocal(material, log)
        : surveyMyFiles(material, myTree);
    surveys.set(materialKey(material), survey);
  }
  if (team.kind !== 'live' || !usage) return { surveys, ...nothing };

  const tree = createNodeTree(team.listing.nodes);
  const pending = new Map<string, Amount>();
  const revisions = new Map<string, string>();
  for (const [key, survey] of surveys) {
    if (survey.kind !== 'files') continue;
    const files: SurveyedFile[] = [];
    for (const file of survey.files) {
      files.push(file.size <= maxFileBytes ? await withHash(file) : file);
    }
    surveys.set(key, { ...survey, files });
    revisions.set(key, revisionOf(files));
    const earlier = link?.materials.get(key);
    const isThere = (file: SurveyedFile) =>
      isAlreadyUploaded(file, tree.find(earlier, file.target), contents);
    pending.set(key, amountOf(files.filter((file) => !isThere(file))));
  }
  const remainingBytes = Math.max(0, usage.quotaBytes - usage.usedBytes);
  return { surveys, teamSpace: { remainingBytes, maxFileBytes, tree }, pending, revisions };
}

/** What a material adds to Team Space. A new version of the same size adds nothing. */
export function newBytesOf(
  files: readonly SurveyedFile[],
  earlier: string | undefined,
  tree: NodeTree,
): number {
  const isNew = ({ target, size }: SurveyedFile) => {
    const node = tree.find(earlier, target);
    return node?.kind !== 'file' || node.byteSize !== size;
  };
  return amountOf(files.filter(isNew)).byteSize;
}

export function amountOf(files: readonly SurveyedFile[]): Amount {
  return { fileCount: files.length, byteSize: files.reduce((sum, { size }) => sum + size, 0) };
}

/**
 * Whether the file in Team Space is this one, or was when it was sent: a colleague has changed it since,
 * and keeps that until it changes here too.
 */
export function isAlreadyUploaded(
  file: SurveyedFile,
  node: MyFileNode | undefined,
  contents: SentContents,
): boolean {
  const hash = contentHashOf(file);
  if (hash === undefined || node?.kind !== 'file') return false;
  return hash === node.sha256 || hash === contents.get(node.id);
}

/** Of its content; nothing for a file that is too large to be sent, or cannot be read. */
export function contentHashOf({ origin }: SurveyedFile): string | undefined {
  return origin.kind === 'local' ? origin.sha256 : (origin.node.sha256 ?? undefined);
}

/** One that another program holds stays without: the upload names it when it still cannot be read. */
async function withHash(file: SurveyedFile): Promise<SurveyedFile> {
  const { origin } = file;
  if (origin.kind !== 'local') return file;
  const sha256 = await sha256OfFile(origin.path).catch(() => undefined);
  return { ...file, origin: { ...origin, sha256 } };
}

function revisionOf(files: readonly SurveyedFile[]): string {
  const facts = files.map((file) => ({
    path: file.segments,
    size: file.size,
    sha256: contentHashOf(file) ?? null,
  }));
  return sha256Of(JSON.stringify(facts));
}

async function surveyLocal({ kind, ref }: UploadMaterial, log: Log): Promise<MaterialSurvey> {
  const stats = await lstat(ref).catch(() => undefined);
  const name = basename(ref) || ref;
  if (kind === 'file') {
    return stats?.isFile() ? whole(name, [localFile([], ref, stats)]) : { kind: 'missing' };
  }
  if (!stats?.isDirectory()) return { kind: 'missing' };
  const files: FoundFile[] = [];
  try {
    for await (const file of walkLocal(ref, [], log)) {
      files.push(file);
      if (files.length > MAX_UPLOAD_FOLDER_FILES) break;
    }
  } catch (error) {
    if (!(error instanceof UnreadableFolderError)) throw error;
    return { kind: 'missing', ...(error.path && { folder: error.path }) };
  }
  return whole(name, files);
}

/** Ends the survey of a folder: colleagues would get only a part of it. */
class UnreadableFolderError extends Error {
  /** Relative to the material. */
  readonly path: string;

  constructor(segments: readonly string[]) {
    super('A folder cannot be opened');
    this.path = segments.join('/');
  }
}

async function* walkLocal(
  folder: string,
  segments: readonly string[],
  log: Log,
): AsyncGenerator<FoundFile> {
  if (segments.length >= MAX_DROP_DEPTH) return;
  const logSkipped = (error: unknown) =>
    log(`a part of a material folder could not be read (${errorClassOf(error)})`);
  let entries: readonly Dirent[] = [];
  try {
    entries = await readdir(folder, { withFileTypes: true });
  } catch (error) {
    logSkipped(error);
    const isDeleted = errorCode(error) === 'ENOENT' && segments.length > 0;
    const isSystemFolder = segments.length === 1 && SYSTEM_FOLDERS.includes(segments[0] ?? '');
    if (!isDeleted && !isSystemFolder) throw new UnreadableFolderError(segments);
  }
  for (const entry of entries.toSorted((one, other) => compareCodeUnits(one.name, other.name))) {
    if (isSkippedInDrop(entry.name)) continue;
    const path = join(folder, entry.name);
    const inside = [...segments, entry.name];
    if (entry.isDirectory()) yield* walkLocal(path, inside, log);
    if (!entry.isFile()) continue;
    const stats = await lstat(path).catch(logSkipped);
    if (stats) yield localFile(inside, path, stats);
  }
}

function localFile(segments: readonly string[], path: string, { size }: Stats): FoundFile {
  return { segments, size, origin: { kind: 'local', path, sha256: undefined } };
}

function surveyMyFiles({ kind, ref }: UploadMaterial, tree: NodeTree | undefined): MaterialSurvey {
  if (!tree) return { kind: 'unavailable' };
  const node = tree.get(ref);
  if (node?.kind !== kind) return { kind: 'missing' };
  if (kind === 'file') return whole(node.name, [cloudFile([], node)]);
  const files: FoundFile[] = [];
  const entered = new Set<string>();

  function walk(folder: string, segments: readonly string[]): void {
    if (entered.has(folder) || files.length > MAX_UPLOAD_FOLDER_FILES) return;
    entered.add(folder);
    const inside = tree?.children(folder) ?? [];
    for (const child of inside.toSorted((one, other) => compareCodeUnits(one.name, other.name))) {
      const place = [...segments, child.name];
      if (child.kind === 'folder') walk(child.id, place);
      else files.push(cloudFile(place, child));
    }
  }

  walk(ref, []);
  return whole(node.name, files);
}

function cloudFile(segments: readonly string[], node: MyFileNode): FoundFile {
  return { segments, size: node.byteSize ?? 0, origin: { kind: 'my-files', node } };
}

function whole(name: string, files: readonly FoundFile[]): MaterialSurvey {
  if (files.length > MAX_UPLOAD_FOLDER_FILES) {
    return { kind: 'too-many-files', count: MAX_UPLOAD_FOLDER_FILES + 1 };
  }
  const targetOf = createTargetNames();
  return {
    kind: 'files',
    name,
    files: files.map((file) => ({ ...file, target: targetOf(file.segments) })),
  };
}
