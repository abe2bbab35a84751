import { readFileBounded } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { isSha256, sha256OfBytes } from '../../common/sha256.ts';
import type {
  DirectUploadOptions,
  DirectUploadResult,
  DirectUploads,
  FileVersion,
  MyFilesCache,
  MyFilesFetch,
  MyFilesService,
} from '../contracts.ts';
import { DEFAULT_MAX_FILE_BYTES } from '../limits.ts';
import type { MyFileNode, MyFilesListing } from '../records.ts';
import { MyFilesFileError, mapFileError, readFailure } from './file-error.ts';
import type { AgentRequest, LocalFile } from './workspace.ts';

export interface CloudFilesOptions {
  readonly service: Pick<MyFilesService, 'list' | 'acceptFile'>;
  readonly cache: Pick<MyFilesCache, 'ensure'>;
  readonly fetch: Pick<MyFilesFetch, 'read'>;
  readonly uploads: Pick<DirectUploads, 'uploadBytes'>;
  /** Updates the assistants' copies of cloud files. Returns whether all are up to date. */
  readonly refreshCopies: () => Promise<boolean>;
  readonly log: Log;
}

/** A file whose size and hash are known, so that its content can be checked. */
export type VersionedFile = MyFileNode & FileVersion & { readonly sha256: string };

type Content = Omit<LocalFile, 'path'>;
type CloudSaveOptions = DirectUploadOptions & { readonly name: string };

export interface SavedFile {
  readonly value: MyFileNode;
  /** True if a file with the same content existed and nothing was uploaded. */
  readonly reused: boolean;
  readonly verified: true;
  readonly copiesRefreshed: boolean;
}

/** Failures that prove that nothing was saved. */
const definiteRejections: ReadonlySet<string> = new Set([
  'replace-conflict',
  'name-conflict',
  'quota-exceeded',
  'file-too-large',
  'invalid-name',
  'parent-not-found',
  'not-found',
  'upload-choice-required',
  'upload-choice-unsupported',
  'forbidden',
  'unconfigured',
  'profile-incomplete',
]);

export type CloudFiles = ReturnType<typeof createCloudFiles>;

/** Creates the operations on cloud files that the agent's actions use. They throw `MyFilesFileError`. */
export function createCloudFiles(options: CloudFilesOptions) {
  const { service, cache, fetch, uploads, refreshCopies, log } = options;

  /** Downloads a saved file and compares its content. Throws "save-unverified" if it differs. */
  async function confirm(
    value: MyFileNode,
    { bytes, sha256 }: Content,
    request: AgentRequest,
  ): Promise<Omit<SavedFile, 'reused'>> {
    service.acceptFile(value);
    request.checkCurrent();
    const copiesRefreshed = await refreshCopies();
    request.checkCurrent();
    const content = await fetch.read(value.id, Math.max(1, bytes.length), 'whole');
    request.checkCurrent();
    const isThere =
      value.sha256 === sha256 &&
      content.kind === 'ok' &&
      content.size === bytes.length &&
      (await sha256OfBytes(content.bytes)) === sha256;
    if (!isThere) throw new MyFilesFileError('save-unverified', { id: value.id });
    return { value, verified: true, copiesRefreshed };
  }

  return Object.freeze({
    /** Returns a new listing. Throws if the server cannot be reached. */
    async list(request: Pick<AgentRequest, 'checkCurrent'>): Promise<MyFilesListing> {
      request.checkCurrent();
      const listed = await service.list();
      request.checkCurrent();
      if (listed.kind !== 'live') throw new MyFilesFileError(listed.kind);
      return listed.listing;
    },

    async read(file: VersionedFile, request: AgentRequest): Promise<Uint8Array> {
      if (file.byteSize > DEFAULT_MAX_FILE_BYTES) throw new MyFilesFileError('file-too-large');
      const copy = await cache.ensure(file);
      request.checkCurrent();
      if (copy.kind !== 'ok') throw new MyFilesFileError(copy.kind);
      const { signal } = request;
      const content = await readFileBounded(copy.path, {
        maxBytes: DEFAULT_MAX_FILE_BYTES,
        signal,
      });
      request.checkCurrent();
      if (content.kind !== 'read') throw readFailure(content);
      if ((await sha256OfBytes(content.bytes)) !== file.sha256) {
        throw new MyFilesFileError('download-incomplete');
      }
      return content.bytes;
    },

    confirm,

    /**
     * Uploads a file and checks that it was saved. Any failure that does not rule out a save becomes
     * "save-unverified".
     */
    save(
      content: Content,
      parentId: string | null,
      saveOptions: CloudSaveOptions,
      request: AgentRequest,
    ): Promise<SavedFile> {
      const work = async () => {
        const { bytes } = content;
        const result = await uploads.uploadBytes(bytes, parentId, saveOptions, request.signal);
        request.checkCurrent();
        const node = savedNode(result, saveOptions);
        const reused = result.kind === 'skipped';
        return { ...(await confirm(node, content, request)), reused };
      };
      return mapFileError(work, (failure) => {
        if (definiteRejections.has(failure.kind)) return failure;
        log(`[library] my-files a save is in doubt (${failure.kind})`);
        return new MyFilesFileError('save-unverified', failure.details);
      });
    },
  });
}

/** Returns the uploaded file. Throws if the upload failed, or if another file was saved. */
function savedNode(
  result: DirectUploadResult,
  { name, namePolicy, replace }: CloudSaveOptions,
): MyFileNode {
  if (result.kind === 'failed') {
    const { failure, candidates } = result;
    throw new MyFilesFileError(failure, candidates && { candidates });
  }
  if (result.kind === 'skipped') {
    const { existing } = result;
    if (replace && existing?.id !== replace.id) {
      throw new MyFilesFileError('replace-conflict', existing ? { existingId: existing.id } : {});
    }
    if (!existing) throw new MyFilesFileError('save-unverified');
    return existing;
  }
  const { node } = result;
  if (replace && node.id !== replace.id) throw new MyFilesFileError('save-unverified');
  if (!replace && namePolicy !== 'new' && node.name !== name) {
    throw new MyFilesFileError('save-unverified', { id: node.id, stage: 'confirm-upload-name' });
  }
  return node;
}

/** Returns a file from the listing. Throws if it does not exist, or if its version is unknown. */
export function nodeOf({ nodes }: MyFilesListing, id: string): VersionedFile {
  const node = nodes.find((one) => one.id === id && one.kind === 'file');
  if (!node) throw new MyFilesFileError('not-found');
  const { byteSize, sha256 } = node;
  if (byteSize === null || !isSha256(sha256)) throw new MyFilesFileError('version-unavailable');
  return { ...node, byteSize, sha256 };
}
