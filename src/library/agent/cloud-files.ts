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
  /** Has the assistants' copies follow what was saved; answers whether all of them do. */
  readonly refreshCopies: () => Promise<boolean>;
  readonly log: Log;
}

/** A file of which the server tells all that it takes to check its content. */
export type KnownFile = MyFileNode & FileVersion & { readonly sha256: string };

type Content = Omit<LocalFile, 'path'>;
type Wishes = DirectUploadOptions & { readonly name: string };

export interface SavedFile {
  readonly value: MyFileNode;
  /** It was there already, with this very content. */
  readonly reused: boolean;
  readonly verified: true;
  readonly copiesRefreshed: boolean;
}

/** After these nothing was saved. */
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

/** The agent's hands on the cloud files. Whatever fails there is a `MyFilesFileError`. */
export function createCloudFiles(options: CloudFilesOptions) {
  const { service, cache, fetch, uploads, refreshCopies, log } = options;

  /** Reads the file anew from the server: only then is it saved. */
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
    /** As the server has it now, for every look. */
    async list(request: Pick<AgentRequest, 'checkCurrent'>): Promise<MyFilesListing> {
      request.checkCurrent();
      const answer = await service.list();
      request.checkCurrent();
      if (answer.kind !== 'live') throw new MyFilesFileError(answer.kind);
      return answer.listing;
    },

    async read(file: KnownFile, request: AgentRequest): Promise<Uint8Array> {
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

    /** Once this has begun, the file may be saved whatever fails, unless the server has refused it. */
    save(
      content: Content,
      parentId: string | null,
      wishes: Wishes,
      request: AgentRequest,
    ): Promise<SavedFile> {
      const work = async () => {
        const { bytes } = content;
        const result = await uploads.uploadBytes(bytes, parentId, wishes, request.signal);
        request.checkCurrent();
        const node = savedNode(result, wishes);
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

/** Throws unless it is the file that was meant. */
function savedNode(result: DirectUploadResult, { name, namePolicy, replace }: Wishes): MyFileNode {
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

export function nodeOf({ nodes }: MyFilesListing, id: string): KnownFile {
  const node = nodes.find((one) => one.id === id && one.kind === 'file');
  if (!node) throw new MyFilesFileError('not-found');
  const { byteSize, sha256 } = node;
  if (byteSize === null || !isSha256(sha256)) throw new MyFilesFileError('version-unavailable');
  return { ...node, byteSize, sha256 };
}
