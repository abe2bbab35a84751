import type {
  ContentFailure,
  CurrentOwner,
  MyFileNode,
  MyFilesDownloadResult,
  MyFilesFailureKind,
  MyFilesListing,
  MyFilesListResult,
  MyFilesOwner,
  MyFilesReadResult,
  MyFilesResult,
  UploadChoiceCandidate,
  UploadFailure,
} from './records.ts';

/** Result of one request. Some callers read the response body of a failed request. */
export type MyFilesCallAnswer =
  | {
      readonly kind: 'ok';
      readonly value: { readonly status: number; readonly body: Readonly<Record<string, unknown>> };
    }
  | { readonly kind: MyFilesFailureKind; readonly body?: Readonly<Record<string, unknown>> };

/** Client for one file space of the app server. Each request is made as the signed-in user. */
export interface MyFilesClient {
  /** Returns null if nobody is signed in or the workspace is not known yet. */
  owner(): CurrentOwner | null;
  /** `path` has the segments below the file space, which are encoded one by one. */
  call(
    method: 'GET' | 'POST' | 'PATCH' | 'DELETE',
    path: readonly string[],
    body?: Readonly<Record<string, unknown>>,
  ): Promise<MyFilesCallAnswer>;
  list(): Promise<MyFilesResult<MyFilesListing>>;
  createFolder(parentId: string | null, name: string): Promise<MyFilesResult<MyFileNode>>;
  update(
    id: string,
    change: { readonly name?: string; readonly parentId?: string | null },
  ): Promise<MyFilesResult<MyFileNode>>;
  remove(id: string): Promise<MyFilesResult<null>>;
}

/** A file space with its last listing. Other subsystems and the pages use it instead of the client. */
export interface MyFilesService {
  /** Lists all files. Returns the last saved listing if the server cannot be reached. */
  list(): Promise<MyFilesListResult>;
  createFolder(parentId: string | null, name: string): Promise<MyFilesResult<MyFileNode>>;
  rename(id: string, name: string): Promise<MyFilesResult<MyFileNode>>;
  move(id: string, parentId: string | null): Promise<MyFilesResult<MyFileNode>>;
  remove(id: string): Promise<MyFilesResult<null>>;
  /**
   * Call when the user or the workspace may have changed. Resolves when the former owner's files have
   * been deleted from this computer.
   */
  sessionChanged(): Promise<void>;
  /** Adds an uploaded file, or its new version, to the last listing. */
  acceptFile(node: MyFileNode): void;
  /** Returns a file from the last listing, or else from a new one. */
  file(id: string): Promise<MyFilesResult<MyFileNode>>;
}

export type DirectUploadResult =
  | { readonly kind: 'uploaded'; readonly node: MyFileNode }
  | { readonly kind: 'skipped'; readonly existing: MyFileNode | null }
  | {
      readonly kind: 'failed';
      readonly failure: UploadFailure;
      /** Only with "upload-choice-required". */
      readonly candidates?: readonly UploadChoiceCandidate[];
    };

export interface DirectUploadOptions {
  /** Default: the name of the local file. */
  readonly name?: string;
  readonly namePolicy?: 'ask' | 'new';
  /** Replaces this file, if it still has this content. */
  readonly replace?: { readonly id: string; readonly sha256: string };
  /** False if the source must not be a link. Default: true. */
  readonly followLinks?: boolean;
  /** Folder that no link may lead out of. Only affects files in it. */
  readonly root?: string | undefined;
  /**
   * Called with the file's id and hash before the server is asked to complete the upload. The
   * response to that request may be lost.
   */
  readonly beforeCompletion?: (id: string, sha256: string) => Promise<void>;
}

/** Uploads that don't appear in the user's list of uploads. The caller waits for the result. */
export interface DirectUploads {
  uploadFile(
    path: string,
    parentId: string | null,
    signal?: AbortSignal,
    options?: DirectUploadOptions,
  ): Promise<DirectUploadResult>;
  uploadBytes(
    bytes: Uint8Array,
    parentId: string | null,
    options: DirectUploadOptions & { readonly name: string },
    signal?: AbortSignal,
  ): Promise<DirectUploadResult>;
}

/** A verified copy of one version of a file, on this computer. `hit` is true if it was there already. */
export type CachedCopy =
  | { readonly kind: 'ok'; readonly path: string; readonly size: number; readonly hit: boolean }
  | { readonly kind: ContentFailure };

/** One version of a file's content. */
export interface FileVersion {
  readonly id: string;
  readonly byteSize: number;
  readonly sha256: string | null;
}

export interface MyFilesCache {
  /** Returns a copy of the file's content. Downloads it if necessary. */
  ensure(file: FileVersion): Promise<CachedCopy>;
  /**
   * Cancels all downloads. Call on sign-out, and when the user or the workspace has changed.
   * Resolves when nothing writes any more.
   */
  discard(): Promise<void>;
  /** Deletes all versions of these files from the cache. */
  forget(ids: readonly string[]): Promise<void>;
}

export interface MyFilesFetch {
  /** Asks the user where to save the file, and saves it there. */
  download(id: string): Promise<MyFilesDownloadResult>;
  read(
    id: string,
    maxBytes: number,
    mode: 'whole' | 'head',
    offset?: number,
  ): Promise<MyFilesReadResult>;
}

/** Access to a file space for copies of materials of assistants. */
export interface MaterialSpace {
  owner: MyFilesClient['owner'];
  list(): Promise<MyFilesListResult>;
  ensure: MyFilesCache['ensure'];
  /** Folder of the file space on this computer. It is deleted at sign-out. */
  readonly directory: string;
}

/** Local copies of cloud files that assistants use as materials. */
export interface MaterialCopies {
  /** Deletes the copies of removed files. Rejects if a copy may still be in use. */
  revoke(
    space: 'my-files' | 'team-space',
    owner: MyFilesOwner,
    ids: readonly string[],
  ): Promise<void>;
  /** Updates the copies of files from My Files. Rejects if a copy could not be updated. */
  refreshPersonal(): Promise<void>;
}
