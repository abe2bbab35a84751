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
  /** Null for folders, and for files of which the server does not tell it. */
  readonly byteSize: number | null;
  readonly mimeType: string | null;
  /** As the server writes it. */
  readonly sha256: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface MyFilesUsage {
  readonly usedBytes: number;
  readonly quotaBytes: number;
  readonly maxFileBytes: number;
}

/** All of a space, as one flat list. */
export interface MyFilesListing {
  readonly nodes: readonly MyFileNode[];
  readonly usage: MyFilesUsage;
  /** Only a space that several people share says so. */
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

export type MyFilesAnswer<Value> =
  { readonly kind: 'ok'; readonly value: Value } | { readonly kind: MyFilesFailureKind };

export type MyFilesListResult =
  | { readonly kind: 'live'; readonly listing: MyFilesListing }
  /** What was seen last, when anything was. */
  | {
      readonly kind: 'offline';
      readonly listing: MyFilesListing | null;
      readonly savedAt: string | null;
    }
  | {
      readonly kind: 'signed-out' | 'unconfigured' | 'profile-incomplete' | 'forbidden' | 'failed';
    };

export interface MyFilesChange {
  /** "session": they belong to somebody else now, so drop all that is shown. */
  readonly reason: 'changed' | 'session';
}

export type UploadStatus =
  | 'queued'
  | 'preparing'
  | 'uploading'
  | 'completing'
  | 'done'
  | 'failed'
  /** The server has that very file. */
  | 'skipped'
  | 'awaiting-choice';

export type UploadFailure =
  | MyFilesFailureKind
  | 'not-a-file'
  | 'read-failed'
  /** The local file, while it was read. */
  | 'changed'
  | 'not-indexed'
  | 'too-many-files'
  | 'upload-choice-unsupported';

/** A file that already stands there, and that an upload may update. */
export interface UploadChoiceCandidate {
  readonly id: string;
  readonly name: string;
  readonly sha256: string;
  readonly state: 'active' | 'deleted';
  readonly deletedAt?: string;
}

/** One upload as the page shows it. What does not apply is absent. */
export interface UploadEntryView {
  readonly id: string;
  readonly name: string;
  readonly localName: string;
  readonly parentId: string | null;
  /** Null until the file is measured. */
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
  /** Names that were left out inside dropped folders. */
  readonly skipped?: number;
}

/** Why the content of a file could not be brought to this computer. */
export type ContentFailure = MyFilesFailureKind | 'download-incomplete' | 'write-failed';

export type MyFilesReadResult =
  | {
      readonly kind: 'ok';
      readonly name: string;
      /** Of the whole file. */
      readonly size: number;
      readonly bytes: Uint8Array;
      /** The file goes on after them. */
      readonly truncated: boolean;
    }
  | { readonly kind: 'too-large'; readonly size: number; readonly maxBytes: number }
  | { readonly kind: ContentFailure | 'read-failed' };

export type MyFilesDownloadResult =
  { readonly kind: 'ok'; readonly name: string } | { readonly kind: ContentFailure | 'cancelled' };

export type LibraryFailureReason =
  'unavailable' | 'not-indexed' | 'missing' | 'busy' | 'permission' | 'too-large' | 'failed';

/** What became of one path. Text that explains a failure is for a log or a person. */
export type LibraryPathResult<Found = unknown> =
  | ({ readonly path: string; readonly ok: true } & Found)
  | {
      readonly path: string;
      readonly ok: false;
      readonly reason: LibraryFailureReason;
      readonly message?: string;
      /** With "too-large". */
      readonly size?: number;
      readonly maxBytes?: number;
    };

export interface ReadFile {
  readonly name: string;
  readonly size: number;
  readonly bytes: Uint8Array;
}
