import { foldedName, normalizedBaseName } from '../../common/file-names.ts';
import { maxFileBytesOf } from '../limits.ts';
import type { MyFileNode, MyFilesListing } from '../records.ts';
import type { CloudFiles, SavedFile } from './cloud-files.ts';
import { addDetails, MyFilesFileError, mapFileError } from './file-error.ts';
import { absoluteFilePath } from './names.ts';
import type { MyFilesAiResult, UploadRequest } from './requests.ts';
import type { AgentRequest, LocalFile, MyFilesWorkspace, WorkingCopyPaths } from './workspace.ts';

/** Failures that end the batch: other files would fail as well, or it is unclear what was saved. */
const batchStops: ReadonlySet<string> = new Set([
  'signed-out',
  'scope-changed',
  'forbidden',
  'profile-incomplete',
  'quota-exceeded',
  'offline',
  'unconfigured',
  'upload-choice-unsupported',
  'parent-not-found',
  'save-unverified',
  'cancelled',
]);

export interface UploadBatchServices {
  readonly cloud: CloudFiles;
  readonly files: MyFilesWorkspace;
  /** Updates the assistants' copies of cloud files. Returns whether all are up to date. */
  readonly refreshCopies: () => Promise<boolean>;
  /** Returns a token with which the agent can save the same bytes on this computer. */
  readonly receiptOf: (
    saved: MyFileNode,
    copies: WorkingCopyPaths,
    request: AgentRequest,
  ) => string;
  readonly failureOf: (error: unknown) => MyFilesAiResult;
}

/** Uploads local files as new cloud files, one after another. Returns a result for each of them. */
export async function uploadBatch(
  services: UploadBatchServices,
  { paths, ...target }: UploadRequest,
  request: AgentRequest,
): Promise<MyFilesAiResult> {
  const folder = createFolderView(services.cloud, target.parentId, request);
  const results: MyFilesAiResult[] = [];
  let reason: string | undefined;
  for (const path of paths) {
    if (reason !== undefined) {
      results.push({ kind: 'not-attempted', path, reason });
      continue;
    }
    const uploading = upload(services, folder, path, target, request);
    const result = await uploading.catch(services.failureOf);
    results.push({ ...result, path });
    if (batchStops.has(result.kind)) reason = result.kind;
  }
  const isSaved = ({ kind }: MyFilesAiResult) => kind === 'ok';
  const kind = reason !== undefined ? 'stopped' : results.every(isSaved) ? 'ok' : 'partial';
  const mayBeSaved = results.some((result) => isSaved(result) || result.kind === 'save-unverified');
  if (!mayBeSaved) return { kind, results };
  const copiesRefreshed = await services.refreshCopies();
  return {
    kind,
    results: results.map((result) => (isSaved(result) ? { ...result, copiesRefreshed } : result)),
  };
}

type FolderView = ReturnType<typeof createFolderView>;

/** Caches the contents of the target folder, because listing a large file space takes seconds. */
function createFolderView(cloud: CloudFiles, parentId: string | null, request: AgentRequest) {
  let nodes: readonly MyFileNode[] | undefined;
  let maxFileBytes = 0;

  async function refresh(): Promise<readonly MyFileNode[]> {
    const listing = await cloud.list(request);
    maxFileBytes = maxFileBytesOf(listing.usage);
    nodes = contentsOf(listing, parentId);
    return nodes;
  }

  return {
    async maxFileBytes(): Promise<number> {
      if (!nodes) await refresh();
      return maxFileBytes;
    },
    /** Returns matching nodes. If there are any, lists the files again to see whether they still exist. */
    async find(matches: (node: MyFileNode) => boolean): Promise<readonly MyFileNode[]> {
      const found = (nodes ?? (await refresh())).some(matches);
      return found ? (await refresh()).filter(matches) : [];
    },
    add(node: MyFileNode): void {
      nodes = [...(nodes ?? []), node];
    },
  };
}

async function upload(
  { cloud, files, receiptOf }: UploadBatchServices,
  folder: FolderView,
  path: string,
  { parentId, nameConflict }: Omit<UploadRequest, 'paths'>,
  request: AgentRequest,
): Promise<MyFilesAiResult> {
  const content = await files.read(path, request, await folder.maxFileBytes());
  const name = normalizedBaseName(absoluteFilePath(path, request.workspace));
  const copies = await files.preserve(name, { working: content.bytes }, request);
  const isSame = (node: MyFileNode) => node.kind === 'file' && hasContent(node, content);
  const isNamesake = (node: MyFileNode) => foldedName(node.name) === foldedName(name);
  const similar = await folder.find((node) => isSame(node) || isNamesake(node));
  const existing = similar.find(isSame);
  if (!existing && similar.length > 0 && nameConflict === 'ask') {
    const candidates = similar.map(({ id, name, kind, sha256 }) => ({ id, name, kind, sha256 }));
    return { kind: 'name-conflict', ...copies, candidates };
  }
  const save = async (): Promise<SavedFile> => {
    request.checkCurrent();
    return existing
      ? { ...(await cloud.confirm(existing, content, request)), reused: true }
      : cloud.save(content, parentId, { name, namePolicy: nameConflict }, request);
  };
  const saved = await mapFileError(save, addDetails(copies));
  if (!existing) folder.add(saved.value);
  const saveToken = receiptOf(saved.value, copies, request);
  return { kind: 'ok', ...copies, ...saved, saveToken, localOriginalChanged: false };
}

function contentsOf({ nodes }: MyFilesListing, parentId: string | null): readonly MyFileNode[] {
  const isThere =
    parentId === null || nodes.some(({ id, kind }) => id === parentId && kind === 'folder');
  if (!isThere) throw new MyFilesFileError('parent-not-found');
  return nodes.filter((node) => node.parentId === parentId);
}

function hasContent({ sha256, byteSize }: MyFileNode, content: LocalFile): boolean {
  return sha256 === content.sha256 && byteSize === content.bytes.length;
}
