import type { Log } from '../../common/log.ts';
import { mimeTypeOf } from '../../common/mime-types.ts';
import { isRecord, isText } from '../../common/records.ts';
import type { MyFilesClient } from '../contracts.ts';
import type { MyFileNode, UploadEntryView, UploadFailure } from '../records.ts';
import { myFileNodeOf } from '../spaces/parse-listing.ts';
import { type Content, readContent } from './content.ts';
import { type StoragePut, store } from './storage-put.ts';
import {
  candidatesOf,
  myFileNodeOfPending,
  outcomeOfRefusal,
  type PresignedUpload,
  presignedOf,
  type UploadOutcome,
} from './upload-responses.ts';

/** What is to go up, and in what place. */
export interface FileUpload {
  /** A local file's path, or bytes that lie in no file. */
  readonly source: string | Uint8Array;
  /** False if the source must not be a link. Default: true. */
  readonly followLinks?: boolean | undefined;
  readonly name: string;
  readonly parentId: string | null;
  /** What happens when the name is taken; absent, the server decides. */
  readonly namePolicy?: 'ask' | 'new' | undefined;
  /** The file whose new version this is, as long as it has the version named here. */
  readonly replace?:
    | { readonly id: string; readonly sha256: string; readonly deletedAt?: string | undefined }
    | undefined;
  /** Of the content that a person has made their choice about. */
  readonly confirmedSha256?: string | undefined;
}

export interface FileUploadServices {
  readonly client: Pick<MyFilesClient, 'owner' | 'call' | 'list' | 'remove'>;
  readonly put: StoragePut;
  readonly appOrigin: string;
  readonly log: Log;
}

export interface FileUploadRun {
  readonly upload: FileUpload;
  /** Returns false once the user who added the upload has left, which ends it. */
  readonly isOwner: () => boolean;
  readonly maxFileBytes: number;
  readonly signal: AbortSignal;
  readonly show: (progress: FileUploadProgress) => void;
}

export type FileUploadProgress = Pick<UploadEntryView, 'status'> &
  Partial<Pick<UploadEntryView, 'name' | 'byteSize' | 'sentBytes'>>;

/** An address that lasts no longer is not used again. */
const URL_MARGIN_MS = 30_000;

/** After these the server holds no record that would have to go, or would not remove it. */
const NOTHING_TO_RELEASE: readonly UploadFailure[] = [
  'quota-exceeded',
  'duplicate-file',
  'parent-not-found',
  'not-found',
  'signed-out',
  'forbidden',
];

/** What the server has begun, and waits for. */
interface Pending {
  readonly file: MyFileNode;
  readonly address: PresignedUpload;
  /** From then on the file may be saved, whatever is heard of it. */
  completionAsked: boolean;
}

/** Ends a run from wherever it is. */
class Stopped extends Error {
  readonly outcome: UploadOutcome;

  constructor(outcome: UploadOutcome) {
    super(outcome.kind);
    this.outcome = outcome;
  }
}

const failed = (failure: UploadFailure) => new Stopped({ kind: 'failed', failure });

/** Brings one file into the space: begun with the server, sent to the storage, completed. */
export async function runFileUpload(
  { client, put, appOrigin, log }: FileUploadServices,
  { upload, isOwner, maxFileBytes, signal, show }: FileUploadRun,
): Promise<UploadOutcome> {
  const isWanted = () => !signal.aborted && isOwner();
  /** After every wait. */
  function checkWanted(): void {
    if (!isWanted()) throw new Stopped({ kind: 'unwanted' });
  }

  const call: MyFilesClient['call'] = async (...request) => {
    const answer = await client.call(...request);
    checkWanted();
    return answer;
  };

  async function read(): Promise<Content> {
    const { source, followLinks: followLink = true } = upload;
    const found = await readContent(source, { maxBytes: maxFileBytes, followLink, signal });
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

  async function begin(content: Content): Promise<Pending> {
    const { name, namePolicy, replace } = upload;
    const answer = await call('POST', ['uploads'], startRequestOf(upload, content));
    if (answer.kind === 'upload-choice-required' && namePolicy === 'ask') {
      const candidates = candidatesOf(answer.body?.candidates);
      if (candidates.length === 0) throw failed('failed');
      throw new Stopped({ kind: 'awaiting-choice', candidates, sha256: content.sha256 });
    }
    if (answer.kind === 'replace-conflict') {
      const existing = await findSaved(content);
      if (existing) throw new Stopped({ kind: 'skipped', existing });
    }
    if (answer.kind !== 'ok') throw new Stopped(outcomeOfRefusal(answer));

    const { body } = answer.value;
    /** The person has not agreed to any other name. */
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
    return { file, address, completionAsked: false };
  }

  /** The file, if it has this very content: nobody else has changed it, but an answer was lost. */
  async function findSaved({ sha256 }: Content): Promise<MyFileNode | undefined> {
    const listing = await client.list();
    checkWanted();
    if (listing.kind !== 'ok') return undefined;
    return listing.value.nodes.find(
      (node) => node.id === upload.replace?.id && node.sha256 === sha256,
    );
  }

  /** Answers nothing when the storage turns out not to hold the content. */
  async function send(
    pending: Pending,
    { bytes, sha256 }: Content,
  ): Promise<{ readonly node: MyFileNode | null } | undefined> {
    const { file, address } = pending;
    show({ status: 'uploading', name: file.name, sentBytes: 0 });
    const onProgress = (sentBytes: number) => show({ status: 'uploading', sentBytes });
    const stored = await store(put, { ...address, body: bytes, signal, onProgress });
    checkWanted();
    if (stored.kind !== 'stored') {
      if (stored.status) log(`[library] my-files upload: storage answered ${stored.status}`);
      if (!pending.completionAsked) await release(file.id, stored.kind);
      throw failed(stored.kind);
    }
    show({ status: 'completing', sentBytes: bytes.length });
    pending.completionAsked = true;
    const answer = await call('POST', ['uploads', file.id, 'complete']);
    if (answer.kind === 'ok') {
      const node = myFileNodeOf(answer.value.body.file) ?? null;
      // A colleague replaced the same file at the same moment, and the server kept their version.
      if ((node?.sha256?.toLowerCase() ?? sha256) !== sha256) throw failed('replace-conflict');
      return { node };
    }
    if (answer.kind === 'upload-incomplete') return undefined;
    // These come from a gateway as well, after the server has saved the file. Deleting would lose it.
    const isRefusal = answer.kind !== 'failed' && answer.kind !== 'offline';
    if (isRefusal) await release(file.id, answer.kind);
    throw new Stopped(outcomeOfRefusal(answer));
  }

  /** Takes back what was begun. A replacement bears the id of the file itself, and that one stays. */
  async function release(id: string, failure: UploadFailure): Promise<void> {
    if (NOTHING_TO_RELEASE.includes(failure) || id === upload.replace?.id || !isWanted()) return;
    const { kind } = await client.remove(id);
    if (kind === 'ok') return;
    log(`[library] my-files upload: pending record left for Plivex to clear (${kind})`);
  }

  /** Three tries at most: twice to the same address while that lasts, and once to a new one. */
  async function deliver(content: Content): Promise<MyFileNode | null> {
    const first = await begin(content);
    let saved = await send(first, content);
    if (!saved && (first.address.expiresAt ?? 0) - Date.now() > URL_MARGIN_MS) {
      log(SENT_AGAIN);
      saved = await send(first, content);
    }
    if (saved) return saved.node;
    await release(first.file.id, 'upload-incomplete');
    log(SENT_AGAIN);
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

const SENT_AGAIN =
  '[library] my-files upload: storage did not hold the whole file, sending it again';

function startRequestOf(
  { parentId, name, namePolicy, replace }: FileUpload,
  { bytes, sha256 }: Content,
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
