import type {
  ContentFailure,
  CurrentOwner,
  MyFileNode,
  MyFilesAnswer,
  MyFilesDownloadResult,
  MyFilesFailureKind,
  MyFilesListing,
  MyFilesListResult,
  MyFilesOwner,
  MyFilesReadResult,
  UploadChoiceCandidate,
  UploadFailure,
} from './records.ts';

/** What the server's answer to one call came to. Some callers read the fields of a refusal. */
export type MyFilesCallAnswer =
  | {
      readonly kind: 'ok';
      readonly value: { readonly status: number; readonly body: Readonly<Record<string, unknown>> };
    }
  | { readonly kind: MyFilesFailureKind; readonly body?: Readonly<Record<string, unknown>> };

/** One file space of the app server, for whoever is signed in at each call. */
export interface MyFilesClient {
  /** Returns null if nobody is signed in or the workspace is not known yet. */
  owner(): CurrentOwner | null;
  /** The path begins at the space, and is given part by part, ids among them. */
  call(
    method: 'GET' | 'POST' | 'PATCH' | 'DELETE',
    path: readonly string[],
    body?: Readonly<Record<string, unknown>>,
  ): Promise<MyFilesCallAnswer>;
  list(): Promise<MyFilesAnswer<MyFilesListing>>;
  createFolder(parentId: string | null, name: string): Promise<MyFilesAnswer<MyFileNode>>;
  update(
    id: string,
    change: { readonly name?: string; readonly parentId?: string | null },
  ): Promise<MyFilesAnswer<MyFileNode>>;
  remove(id: string): Promise<MyFilesAnswer<null>>;
}

/** The one place through which everybody sees a file space. */
export interface MyFilesService {
  /** Live, or as it was seen last. */
  list(): Promise<MyFilesListResult>;
  createFolder(parentId: string | null, name: string): Promise<MyFilesAnswer<MyFileNode>>;
  rename(id: string, name: string): Promise<MyFilesAnswer<MyFileNode>>;
  move(id: string, parentId: string | null): Promise<MyFilesAnswer<MyFileNode>>;
  remove(id: string): Promise<MyFilesAnswer<null>>;
  /** Somebody else may be signed in: what is not theirs goes. Settles when it has gone. */
  sessionChanged(): Promise<void>;
  /** Adds an uploaded file, or its new version, to the last listing. */
  acceptFile(node: MyFileNode): void;
  /** From the last listing, else from a new one. */
  file(id: string): Promise<MyFilesAnswer<MyFileNode>>;
}

export type DirectUploadResult =
  | { readonly kind: 'uploaded'; readonly node: MyFileNode }
  | { readonly kind: 'skipped'; readonly existing: MyFileNode | null }
  | {
      readonly kind: 'failed';
      readonly failure: UploadFailure;
      /** With "upload-choice-required". */
      readonly candidates?: readonly UploadChoiceCandidate[];
    };

export interface DirectUploadOptions {
  /** Else that of the local file. */
  readonly name?: string;
  readonly namePolicy?: 'ask' | 'new';
  /** The file to replace, as long as it has this version. */
  readonly replace?: { readonly id: string; readonly sha256: string };
}

/** Uploads that nobody sees in the list, and whose caller waits for their end. */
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

/** A verified copy of one version of a file, on this computer's disk. */
export type CachedCopy =
  | { readonly kind: 'ok'; readonly path: string; readonly size: number; readonly hit: boolean }
  | { readonly kind: ContentFailure };

/** What a file held at one time. */
export interface FileVersion {
  readonly id: string;
  readonly byteSize: number;
  readonly sha256: string | null;
}

export interface MyFilesCache {
  ensure(file: FileVersion): Promise<CachedCopy>;
  /** Ends every download: they were for somebody who has gone. Settles when none writes any more. */
  discard(): Promise<void>;
  forget(ids: readonly string[]): Promise<void>;
}

export interface MyFilesFetch {
  /** To where the person says. */
  download(id: string): Promise<MyFilesDownloadResult>;
  read(
    id: string,
    maxBytes: number,
    mode: 'whole' | 'head',
    offset?: number,
  ): Promise<MyFilesReadResult>;
}

/** What the assistants' materials need of a file space. */
export interface MaterialSpace {
  owner: MyFilesClient['owner'];
  list(): Promise<MyFilesListResult>;
  ensure: MyFilesCache['ensure'];
  /** Goes whole when the files become somebody else's. */
  readonly directory: string;
}

/** The copies that assistants keep of cloud files as their materials, and that follow those files. */
export interface MaterialCopies {
  /** Rejects while a copy of a removed file may still be used. */
  revoke(
    space: 'my-files' | 'team-space',
    owner: MyFilesOwner,
    ids: readonly string[],
  ): Promise<void>;
  /** Of the person's own files. Rejects when one of them stays old. */
  refreshPersonal(): Promise<void>;
}
