import { foldedName, normalizedBaseName } from '../../common/file-names.ts';
import { maxFileBytesOf } from '../limits.ts';
import type { MyFileNode, MyFilesListing } from '../records.ts';
import type { CloudFiles, SavedFile } from './cloud-files.ts';
import { addDetails, MyFilesFileError, mapFileError } from './file-error.ts';
import { absoluteFilePath } from './names.ts';
import type { MyFilesAiResult, UploadRequest } from './requests.ts';
import type { AgentRequest, LocalFile, MyFilesWorkspace, WorkingCopyPaths } from './workspace.ts';

/** After these the next file would fail as well, or nobody knows what was saved. */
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
  /** By which the agent can save the same bytes on this computer. */
  readonly receiptOf: (
    saved: MyFileNode,
    copies: WorkingCopyPaths,
    request: AgentRequest,
  ) => string;
  readonly failureOf: (error: unknown) => MyFilesAiResult;
}

/** Saves local files as new cloud files, one after the other, and answers for each of them. */
export async function uploadBatch(
  parts: UploadBatchServices,
  { paths, ...target }: UploadRequest,
  request: AgentRequest,
): Promise<MyFilesAiResult> {
  const results: MyFilesAiResult[] = [];
  let reason: string | undefined;
  for (const path of paths) {
    if (reason !== undefined) {
      results.push({ kind: 'not-attempted', path, reason });
      continue;
    }
    const result = await upload(parts, path, target, request).catch(parts.failureOf);
    results.push({ ...result, path });
    if (batchStops.has(result.kind)) reason = result.kind;
  }
  const isDone = results.every(({ kind }) => kind === 'ok');
  return { kind: reason !== undefined ? 'stopped' : isDone ? 'ok' : 'partial', results };
}

async function upload(
  { cloud, files, receiptOf }: UploadBatchServices,
  path: string,
  { parentId, nameConflict }: Omit<UploadRequest, 'paths'>,
  request: AgentRequest,
): Promise<MyFilesAiResult> {
  const listing = await cloud.list(request);
  const inFolder = contentsOf(listing, parentId);
  const content = await files.read(path, request, maxFileBytesOf(listing.usage));
  const name = normalizedBaseName(absoluteFilePath(path, request.workspace));
  const copies = await files.preserve(name, { working: content.bytes }, request);
  const existing = inFolder.find((node) => node.kind === 'file' && hasContent(node, content));
  const namesakes = inFolder.filter((node) => foldedName(node.name) === foldedName(name));
  if (!existing && namesakes.length > 0 && nameConflict === 'ask') {
    const candidates = namesakes.map(({ id, name, kind, sha256 }) => ({ id, name, kind, sha256 }));
    return { kind: 'name-conflict', ...copies, candidates };
  }
  const save = async (): Promise<SavedFile> => {
    request.checkCurrent();
    return existing
      ? { ...(await cloud.confirm(existing, content, request)), reused: true }
      : cloud.save(content, parentId, { name, namePolicy: nameConflict }, request);
  };
  const saved = await mapFileError(save, addDetails(copies));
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
