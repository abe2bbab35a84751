import type { Log } from '../../common/log.ts';
import { mimeTypeOf } from '../../common/mime-types.ts';
import { isRecord, isText } from '../../common/records.ts';
import type { MyFilesClient } from '../contracts.ts';
import type { MyFileNode, UploadEntryView, UploadFailure } from '../records.ts';
import { myFileNodeOf } from '../spaces/parse-listing.ts';
import { readContent, type UploadContent } from './content.ts';
import { putToStorage, type StoragePut } from './storage-put.ts';
import {
  myFileNodeOfPending,
  outcomeOfRefusal,
  type PresignedUpload,
  parseCandidates,
  presignedOf,
  type UploadOutcome,
} from './upload-responses.ts';

/** What to upload, and where to. */
export interface FileUpload {
  /** Path of a local file, or the content itself. */
  readonly source: string | Uint8Array;
  /** False if the source must not be a link. Default: true. */
  readonly followLinks?: boolean | undefined;
  /** Folder that no link may lead out of. Only affects files in it. */
  readonly root?: string | undefined;
  readonly name: string;
  readonly parentId: string | null;
  /** What happens if a file with this name exists. By default, the server decides. */
  readonly namePolicy?: 'ask' | 'new' | undefined;
  /** Replaces this file, if it still has this content. */
  readonly replace?:
    | { readonly id: string; readonly sha256: string; readonly deletedAt?: string | undefined }
    | undefined;
  /** Set after the user has made a choice about a file with this content. Other content is refused. */
  readonly confirmedSha256?: string | undefined;
  readonly beforeCompletion?: ((id: string, sha256: string) => Promise<void>) | undefined;
}

export interface FileUploadServices {
  readonly client: Pick<MyFilesClient, 'owner' | 'call' | 'list' | 'remove'>;
  readonly put: StoragePut;
  readonly appOrigin: string;
  readonly log: Log;
}

export interface FileUploadRun {
  readonly upload: FileUpload;
  /** Returns false once the user who added the upload has signed out, which ends the upload. */
  readonly isOwner: () => boolean;
  readonly maxFileBytes: number;
  readonly signal: AbortSignal;
  readonly show: (progress: FileUploadProgress) => void;
}

export type FileUploadProgress = Pick<UploadEntryView, 'status'> &
  Partial<Pick<UploadEntryView, 'name' | 'byteSize' | 'sentBytes'>>;

/** Remaining lifetime that an upload address needs to be used again. */
const URL_MARGIN_MS = 30_000;

/** Failures after which the server has no pending record, or would refuse to delete it. */
const NOTHING_TO_RELEASE: readonly UploadFailure[] = [
  'quota-exceeded',
  'duplicate-file',
  'parent-not-found',
  'not-found',
  'signed-out',
  'forbidden',
];

/** An upload that the server expects. */
interface PendingUpload {
  readonly file: MyFileNode;
  readonly address: PresignedUpload;
  /** If true, the server may have saved the file, whatever its response was. */
  completionRequested: boolean;
}

/** Thrown to end an upload with this outcome. */
class Stopped extends Error {
  readonly outcome: UploadOutcome;

  constructor(outcome: UploadOutcome) {
    super(outcome.kind);
    this.outcome = outcome;
  }
}

const failed = (failure: UploadFailure) => new Stopped({ kind: 'failed', failure });

/**
 * Uploads one file in three steps: the server returns an address, the storage gets the content, and the
 * server is told that the upload is complete.
 */
export async function runFileUpload(
  { client, put, appOrigin, log }: FileUploadServices,
  { upload, isOwner, maxFileBytes, signal, show }: FileUploadRun,
): Promise<UploadOutcome> {
  const isWanted = () => !signal.aborted && isOwner();
  /** Call after each wait. */
  function checkWanted(): void {
    if (!isWanted()) throw new Stopped({ kind: 'unwanted' });
  }

  const call: MyFilesClient['call'] = async (...request) => {
    const response = await client.call(...request);
    checkWanted();
    return response;
  };

  async function read(): Promise<UploadContent> {
    const { source, followLinks: followLink = true, root } = upload;
    const found = await readContent(source, { maxBytes: maxFileBytes, followLink, root, signal });
    checkWanted();
    if (found.kind === 'failed') {
      const { failure, size } = found;
      if (size !== undefined) show({ status: 'preparing', byteSize: size });
      throw new Stopped({ kind: 'failed', failure, ...(size !== undefined && { maxFileBytes }) });
    }
    const { bytes, sha256 } = found.content;
    show({ status: 'preparing', byteSize: bytes.length });
    if ((upload.confirmedSha256 ?? sha256) !== sha256) throw failed('changed');
    return found.content;
  }

  async function begin(content: UploadContent): Promise<PendingUpload> {
    const { name, namePolicy, replace } = upload;
    const response = await call('POST', ['uploads'], startRequestOf(upload, content));
    if (response.kind === 'upload-choice-required' && namePolicy === 'ask') {
      const candidates = parseCandidates(response.body?.candidates);
      if (candidates.length === 0) throw failed('failed');
      throw new Stopped({ kind: 'awaiting-choice', candidates, sha256: content.sha256 });
    }
    if (response.kind === 'replace-conflict') {
      const existing = await findSaved(content);
      if (existing) throw new Stopped({ kind: 'skipped', existing });
    }
    if (response.kind !== 'ok') throw new Stopped(outcomeOfRefusal(response));

    const { body } = response.value;
    /** True if the server must not choose another name, because the user has not agreed to one. */
    const keepsName = namePolicy === 'ask' && !replace;
    if (keepsName && body.uploadChoiceProtocol !== 1) {
      const id = isRecord(body.file) && body.file.id;
      if (isText(id)) await release(id, 'upload-choice-unsupported');
      throw failed('upload-choice-unsupported');
    }
    const file = myFileNodeOfPending(body.file);
    const address = presignedOf(body.upload, content.bytes.length, appOrigin);
    if (!file || !address) throw failed('failed');
    if (keepsName && file.name !== name) {
      await release(file.id, 'name-conflict');
      throw failed('name-conflict');
    }
    return { file, address, completionRequested: false };
  }

  /**
   * Returns the file to replace if it already has this content. Then there is no conflict: this upload
   * has changed the version, or an earlier attempt whose response was lost.
   */
  async function findSaved({ sha256 }: UploadContent): Promise<MyFileNode | undefined> {
    const listing = await client.list();
    checkWanted();
    if (listing.kind !== 'ok') return undefined;
    return listing.value.nodes.find(
      (node) => node.id === upload.replace?.id && node.sha256 === sha256,
    );
  }

  /** Sends the content and completes the upload. Returns undefined if the storage lacks the content. */
  async function send(
    pending: PendingUpload,
    { bytes, sha256 }: UploadContent,
  ): Promise<{ readonly node: MyFileNode | null } | undefined> {
    const { file, address } = pending;
    show({ status: 'uploading', name: file.name, sentBytes: 0 });
    const onProgress = (sentBytes: number) => show({ status: 'uploading', sentBytes });
    const stored = await putToStorage(put, { ...address, body: bytes, signal, onProgress });
    checkWanted();
    if (stored.kind !== 'stored') {
      if (stored.status) log(`[library] my-files upload: storage answered ${stored.status}`);
      if (!pending.completionRequested) await release(file.id, stored.kind);
      throw failed(stored.kind);
    }
    show({ status: 'completing', sentBytes: bytes.length });
    await upload.beforeCompletion?.(file.id, sha256);
    checkWanted();
    pending.completionRequested = true;
    const response = await call('POST', ['uploads', file.id, 'complete']);
    if (response.kind === 'ok') {
      const node = myFileNodeOf(response.value.body.file) ?? null;
      // A colleague replaced the same file at the same moment, and the server kept their version.
      if ((node?.sha256?.toLowerCase() ?? sha256) !== sha256) throw failed('replace-conflict');
      return { node };
    }
    if (response.kind === 'upload-incomplete') return undefined;
    if (response.kind === 'replace-conflict') {
      // With two simultaneous uploads, the server may have completed this one for the other.
      const node = await findSaved({ bytes, sha256 });
      if (node) return { node };
    }
    // A gateway can fail like this after the server has saved the file. Deleting would lose it.
    const isRefusal = response.kind !== 'failed' && response.kind !== 'offline';
    if (isRefusal) await release(file.id, response.kind);
    throw new Stopped(outcomeOfRefusal(response));
  }

  /**
   * Deletes the pending record of a failed upload. Does nothing for a replacement, because its record has
   * the id of the existing file.
   */
  async function release(id: string, failure: UploadFailure): Promise<void> {
    if (NOTHING_TO_RELEASE.includes(failure) || id === upload.replace?.id || !isWanted()) return;
    const { kind } = await client.remove(id);
    if (kind === 'ok') return;
    log(`[library] my-files upload: pending record left for Plivex to clear (${kind})`);
  }

  /**
   * Sends the content, and retries up to twice: at the same address if it remains valid, then at a
   * new one.
   */
  async function deliver(content: UploadContent): Promise<MyFileNode | null> {
    const first = await begin(content);
    let saved = await send(first, content);
    if (!saved && (first.address.expiresAt ?? 0) - Date.now() > URL_MARGIN_MS) {
      log(SENDING_AGAIN);
      saved = await send(first, content);
    }
    if (saved) return saved.node;
    await release(first.file.id, 'upload-incomplete');
    log(SENDING_AGAIN);
    const second = await begin(content);
    saved = await send(second, content);
    if (saved) return saved.node;
    await release(second.file.id, 'upload-incomplete');
    throw failed('upload-incomplete');
  }

  try {
    return { kind: 'done', node: await deliver(await read()) };
  } catch (error) {
    if (error instanceof Stopped) return error.outcome;
    throw error;
  }
}

const SENDING_AGAIN =
  '[library] my-files upload: storage did not hold the whole file, sending it again';

function startRequestOf(
  { parentId, name, namePolicy, replace }: FileUpload,
  { bytes, sha256 }: UploadContent,
): Readonly<Record<string, unknown>> {
  const file = { parentId, name, byteSize: bytes.length, mimeType: mimeTypeOf(name), sha256 };
  if (!replace) return { ...file, ...(namePolicy && { nameConflictPolicy: namePolicy }) };
  const { id, sha256: replaceExpectedSha256, deletedAt } = replace;
  return {
    ...file,
    replaceTargetId: id,
    replaceExpectedSha256,
    ...(deletedAt !== undefined && { restoreExpectedDeletedAt: deletedAt }),
  };
}
