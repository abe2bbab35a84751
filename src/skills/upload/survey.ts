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
import type { SentFiles, UploadLink } from './links.ts';
import { createNodeTree, type NodeTree } from './node-tree.ts';
import type { FileTotals } from './records.ts';
import { materialKey, type UploadMaterial } from './source-record.ts';
import { createTargetNames } from './target-names.ts';

/** The files of one material, as an upload would send them. */
export type MaterialSurvey =
  | { readonly kind: 'files'; readonly name: string; readonly files: readonly SurveyedFile[] }
  /** `folder` is the path of a subfolder that cannot be opened. */
  | { readonly kind: 'missing'; readonly folder?: string }
  | { readonly kind: 'too-many-files'; readonly count: number }
  | { readonly kind: 'unavailable' };

export interface SurveyedFile {
  /** Folder names below the material, then the file name. Empty if the material is the file. */
  readonly segments: readonly string[];
  /** The same path with the names that Team Space will use. */
  readonly target: readonly string[];
  readonly size: number;
  readonly origin:
    | { readonly kind: 'local'; readonly path: string; readonly sha256: string | undefined }
    | { readonly kind: 'my-files'; readonly node: MyFileNode };
}

/**
 * Everything that a plan needs to know about the materials. The keys are those of `materialKey`.
 */
export interface MaterialFacts {
  readonly surveys: ReadonlyMap<string, MaterialSurvey>;
  /** Undefined if Team Space could not be listed. */
  readonly teamSpace?: TeamSpaceFacts;
  /** The files that Team Space does not have yet. */
  readonly pending: ReadonlyMap<string, FileTotals>;
  /** Hash of each material's files, and of the colleagues' versions that they would replace. */
  readonly revisions: ReadonlyMap<string, string>;
  /** Paths of the files in each material that colleagues have changed, and that would be replaced. */
  readonly overwritten: ReadonlyMap<string, readonly string[]>;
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

/** Data of earlier uploads of the same assistant. */
export interface EarlierUploads {
  readonly link: UploadLink | undefined;
  /** Ids of the materials in Team Space by their keys, even if no upload has succeeded. */
  readonly sent: ReadonlyMap<string, string>;
  readonly sentFiles: SentFiles;
}

/** Lists Team Space, and lists and hashes the materials that are not there. */
export async function surveyMaterials(
  materials: readonly UploadMaterial[],
  spaces: SurveySpaces,
  { link, sent, sentFiles }: EarlierUploads,
  log: Log,
): Promise<MaterialFacts> {
  const wanted = materials.filter(({ source, purpose }) => source !== 'team-space' && purpose);
  const surveys = new Map<string, MaterialSurvey>();
  const noChanges = { pending: new Map(), revisions: new Map(), overwritten: new Map() };
  if (!materials.some(({ purpose }) => purpose)) return { surveys, ...noChanges };

  const [teamSpace, myFiles] = await Promise.all([
    spaces.teamSpace.list(),
    wanted.some(({ source }) => source === 'my-files') ? spaces.myFiles.list() : undefined,
  ]);
  const myTree = myFiles?.kind === 'live' ? createNodeTree(myFiles.listing.nodes) : undefined;
  const usage = teamSpace.kind === 'live' ? teamSpace.listing.usage : undefined;
  const maxFileBytes = Math.min(
    usage?.maxFileBytes || MAX_UPLOAD_FILE_BYTES,
    MAX_UPLOAD_FILE_BYTES,
  );
  for (const material of wanted) {
    const survey =
      material.source === 'local'
        ? await surveyLocal(material, log)
        : surveyCloudFiles(material, myTree);
    surveys.set(materialKey(material), survey);
  }
  if (teamSpace.kind !== 'live' || !usage) return { surveys, ...noChanges };

  const tree = createNodeTree(teamSpace.listing.nodes);
  const pending = new Map<string, FileTotals>();
  const revisions = new Map<string, string>();
  const overwritten = new Map<string, readonly string[]>();
  for (const [key, survey] of surveys) {
    if (survey.kind !== 'files') continue;
    const files: SurveyedFile[] = [];
    for (const file of survey.files) {
      files.push(file.size <= maxFileBytes ? await withHash(file) : file);
    }
    surveys.set(key, { ...survey, files });
    const earlier = link?.materials.get(key);
    const isUploaded = (file: SurveyedFile) =>
      isAlreadyUploaded(file, tree.findFile(earlier, file.target), sentFiles);
    pending.set(key, totalsOfFiles(files.filter((file) => !isUploaded(file))));
    const theirs = new Map<SurveyedFile, string>();
    for (const file of files) {
      const node = tree.findFile(sent.get(key), file.target);
      const version = colleaguesVersion(file, node, sentFiles);
      if (version !== undefined) theirs.set(file, version);
    }
    revisions.set(key, revisionOf(files, theirs));
    const names = [...theirs.keys()].map(({ segments }) => segments.join('/') || survey.name);
    if (names.length > 0) overwritten.set(key, names);
  }
  const remainingBytes = Math.max(0, usage.quotaBytes - usage.usedBytes);
  const facts = { remainingBytes, maxFileBytes, tree };
  return { surveys, teamSpace: facts, pending, revisions, overwritten };
}

/** Returns how much storage a material needs. A new version of the same size needs none. */
export function newBytesOf(
  files: readonly SurveyedFile[],
  earlier: string | undefined,
  tree: NodeTree,
): number {
  const isNew = ({ target, size }: SurveyedFile) => {
    const node = tree.findFile(earlier, target);
    return node?.kind !== 'file' || node.byteSize !== size;
  };
  return totalsOfFiles(files.filter(isNew)).byteSize;
}

export function totalsOfFiles(files: readonly SurveyedFile[]): FileTotals {
  return { fileCount: files.length, byteSize: files.reduce((sum, { size }) => sum + size, 0) };
}

/**
 * Returns true if Team Space has this file, or had it after an earlier upload. In that case a
 * colleague has changed it there, and the change stays until the local file changes too.
 */
export function isAlreadyUploaded(
  file: SurveyedFile,
  node: MyFileNode | undefined,
  sentFiles: SentFiles,
): boolean {
  const hash = contentHashOf(file);
  if (hash === undefined || node?.kind !== 'file') return false;
  if (hash === node.sha256) return true;
  const sent = sentFiles.get(node.id);
  // If Team Space still has the version that was to be replaced, the upload has not arrived.
  return hash === sent?.sha256 && node.sha256 !== sent.replaces;
}

/** Returns the hash of the version that an upload would replace if this computer has not sent it. */
function colleaguesVersion(
  file: SurveyedFile,
  node: MyFileNode | undefined,
  sentFiles: SentFiles,
): string | undefined {
  if (node?.kind !== 'file' || node.sha256 === null) return undefined;
  if (isAlreadyUploaded(file, node, sentFiles)) return undefined;
  const sent = sentFiles.get(node.id);
  const isOurs = node.sha256 === sent?.sha256 || node.sha256 === sent?.replaces;
  return isOurs ? undefined : node.sha256;
}

/** Returns undefined for a file that is too large or cannot be read. */
export function contentHashOf({ origin }: SurveyedFile): string | undefined {
  return origin.kind === 'local' ? origin.sha256 : (origin.node.sha256 ?? undefined);
}

/** Adds no hash to an unreadable file, so that the upload can try again and report its name. */
async function withHash(file: SurveyedFile): Promise<SurveyedFile> {
  const { origin } = file;
  if (origin.kind !== 'local') return file;
  const sha256 = await sha256OfFile(origin.path).catch(() => undefined);
  return { ...file, origin: { ...origin, sha256 } };
}

/** Includes the colleagues' versions, so that the user is asked again if one of them changes. */
function revisionOf(
  files: readonly SurveyedFile[],
  theirs: ReadonlyMap<SurveyedFile, string>,
): string {
  const facts = files.map((file) => ({
    path: file.segments,
    size: file.size,
    sha256: contentHashOf(file) ?? null,
    replaces: theirs.get(file),
  }));
  return sha256Of(JSON.stringify(facts));
}

async function surveyLocal({ kind, ref }: UploadMaterial, log: Log): Promise<MaterialSurvey> {
  const stats = await lstat(ref).catch(() => undefined);
  const name = basename(ref) || ref;
  if (kind === 'file') {
    return stats?.isFile() ? toSurvey(name, [localFile([], ref, stats)]) : { kind: 'missing' };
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
  return toSurvey(name, files);
}

/**
 * Thrown if a subfolder cannot be opened, because colleagues would get only a part of the folder.
 */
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

/** Lists the files of a material in a cloud file space. Without a listing, they are unavailable. */
export function surveyCloudFiles(
  { kind, ref }: UploadMaterial,
  tree: NodeTree | undefined,
): MaterialSurvey {
  if (!tree) return { kind: 'unavailable' };
  const node = tree.get(ref);
  if (node?.kind !== kind) return { kind: 'missing' };
  if (kind === 'file') return toSurvey(node.name, [cloudFile([], node)]);
  const files: FoundFile[] = [];
  const visited = new Set<string>();

  function walk(folder: string, segments: readonly string[]): void {
    if (visited.has(folder) || files.length > MAX_UPLOAD_FOLDER_FILES) return;
    visited.add(folder);
    const inside = tree?.children(folder) ?? [];
    for (const child of inside.toSorted((one, other) => compareCodeUnits(one.name, other.name))) {
      const path = [...segments, child.name];
      if (child.kind === 'folder') walk(child.id, path);
      else files.push(cloudFile(path, child));
    }
  }

  walk(ref, []);
  return toSurvey(node.name, files);
}

function cloudFile(segments: readonly string[], node: MyFileNode): FoundFile {
  return { segments, size: node.byteSize ?? 0, origin: { kind: 'my-files', node } };
}

function toSurvey(name: string, files: readonly FoundFile[]): MaterialSurvey {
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
