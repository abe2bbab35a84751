/** The user and workspace that files belong to. Names their folders on this computer. */
export interface MyFilesOwner {
  /** The workspace's name in URLs. */
  readonly slug: string;
  /** Absent until the server has named the user. */
  readonly userId?: string;
}

/** The owner who is signed in now. */
export interface CurrentOwner extends MyFilesOwner {
  /** Aborts when this user signs out or works in another workspace. */
  readonly signal: AbortSignal;
}

export interface MyFileNode {
  readonly id: string;
  readonly kind: 'file' | 'folder';
  /** Null at the root. */
  readonly parentId: string | null;
  readonly name: string;
  /** Null for folders, and if the server does not send it. */
  readonly byteSize: number | null;
  readonly mimeType: string | null;
  /** Unchecked text from the server, or null. */
  readonly sha256: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface MyFilesUsage {
  readonly usedBytes: number;
  readonly quotaBytes: number;
  readonly maxFileBytes: number;
}

/** All files and folders of a file space as a flat list. */
export interface MyFilesListing {
  readonly nodes: readonly MyFileNode[];
  readonly usage: MyFilesUsage;
  /** Only in Team Space. */
  readonly canWrite?: boolean;
}

export type MyFilesFailureKind =
  | 'signed-out'
  | 'forbidden'
  | 'profile-incomplete'
  | 'unconfigured'
  | 'name-conflict'
  | 'invalid-move'
  | 'invalid-name'
  | 'not-found'
  | 'parent-not-found'
  | 'quota-exceeded'
  | 'file-too-large'
  | 'storage-unavailable'
  | 'upload-incomplete'
  | 'duplicate-file'
  | 'upload-choice-required'
  | 'replace-conflict'
  | 'offline'
  | 'failed';

export type MyFilesResult<Value> =
  { readonly kind: 'ok'; readonly value: Value } | { readonly kind: MyFilesFailureKind };

export type MyFilesListResult =
  | { readonly kind: 'live'; readonly listing: MyFilesListing }
  /** The last saved listing, if there is one. */
  | {
      readonly kind: 'offline';
      readonly listing: MyFilesListing | null;
      readonly savedAt: string | null;
    }
  | {
      readonly kind: 'signed-out' | 'unconfigured' | 'profile-incomplete' | 'forbidden' | 'failed';
    };

export interface MyFilesChange {
  /** "session" if the user or the workspace has changed, so that all shown files are outdated. */
  readonly reason: 'changed' | 'session';
}

export type UploadStatus =
  | 'queued'
  | 'preparing'
  | 'uploading'
  | 'completing'
  | 'done'
  | 'failed'
  /** The server already has a file with the same content. */
  | 'skipped'
  | 'awaiting-choice';

export type UploadFailure =
  | MyFilesFailureKind
  | 'not-a-file'
  | 'read-failed'
  /** The local file changed while it was read, or after the user made a choice about it. */
  | 'changed'
  | 'not-indexed'
  | 'too-many-files'
  | 'upload-choice-unsupported';

/** An existing file with the same name, which an upload can replace. */
export interface UploadChoiceCandidate {
  readonly id: string;
  readonly name: string;
  readonly sha256: string;
  readonly state: 'active' | 'deleted';
  readonly deletedAt?: string;
}

/** One row in the list of uploads. */
export interface UploadEntryView {
  readonly id: string;
  readonly name: string;
  readonly localName: string;
  readonly parentId: string | null;
  /** Null until the file has been read. */
  readonly byteSize: number | null;
  readonly sentBytes: number;
  readonly status: UploadStatus;
  readonly failure?: UploadFailure;
  readonly remainingBytes?: number;
  readonly usedBytes?: number;
  readonly quotaBytes?: number;
  readonly maxFileBytes?: number;
  readonly candidates?: readonly UploadChoiceCandidate[];
}

export interface UploadsSnapshot {
  readonly uploads: readonly UploadEntryView[];
}

export interface UploadQueuedAnswer {
  readonly queued: number;
  /** Number of hidden files and tool files in dropped folders that are not uploaded. */
  readonly skipped?: number;
}

/** Why a file could not be downloaded. */
export type ContentFailure = MyFilesFailureKind | 'download-incomplete' | 'write-failed';

export type MyFilesReadResult =
  | {
      readonly kind: 'ok';
      readonly name: string;
      /** Size of the whole file. */
      readonly size: number;
      readonly bytes: Uint8Array;
      /** True if the file continues after these bytes. */
      readonly truncated: boolean;
    }
  | { readonly kind: 'too-large'; readonly size: number; readonly maxBytes: number }
  | { readonly kind: ContentFailure | 'read-failed' };

export type MyFilesDownloadResult =
  { readonly kind: 'ok'; readonly name: string } | { readonly kind: ContentFailure | 'cancelled' };

export type LibraryFailureReason =
  'unavailable' | 'not-indexed' | 'missing' | 'busy' | 'permission' | 'too-large' | 'failed';

/** Result for one local path. `message` is an error text of the operating system. */
export type LibraryPathResult<Found = unknown> =
  | ({ readonly path: string; readonly ok: true } & Found)
  | {
      readonly path: string;
      readonly ok: false;
      readonly reason: LibraryFailureReason;
      readonly message?: string;
      /** Only with "too-large". */
      readonly size?: number;
      readonly maxBytes?: number;
    };

export interface ReadFile {
  readonly name: string;
  readonly size: number;
  readonly bytes: Uint8Array;
}
