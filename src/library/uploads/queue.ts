import { randomUUID } from 'node:crypto';
import { errorClassOf } from '../../common/errors.ts';
import { normalizedBaseName } from '../../common/file-names.ts';
import { onePerKey } from '../../common/one-per-key.ts';
import { createQueue } from '../../common/queue.ts';
import { throttle } from '../../common/throttle.ts';
import { wait as realWait, type Wait } from '../../common/wait.ts';
import type { DirectUploadOptions, DirectUploadResult, DirectUploads } from '../contracts.ts';
import type {
  MyFileNode,
  MyFilesUsage,
  UploadEntryView,
  UploadFailure,
  UploadStatus,
  UploadsSnapshot,
} from '../records.ts';
import { createOwnerCheck } from '../spaces/owner.ts';
import { type FileUpload, type FileUploadServices, runFileUpload } from './file-upload.ts';
import { createPause } from './pause.ts';
import { createQuota } from './quota.ts';
import type { UploadOutcome } from './upload-responses.ts';

/** All uploads into one file space. The user sees their own uploads as rows in a list. */
export interface MyFilesUploadQueue extends DirectUploads {
  /** Queues local files. Returns their number. */
  add(
    paths: readonly string[],
    parentId: string | null,
    options?: Pick<DirectUploadOptions, 'followLinks' | 'root'>,
  ): number;
  /** Queues a new version of the target, which keeps its name. Returns 0 if it cannot be replaced. */
  replace(path: string, target: MyFileNode): number;
  /** Adds a failed row for each file that is not uploaded. The user cannot try these again. */
  reject(names: readonly string[], parentId: string | null, failure: UploadFailure): void;
  /**
   * Adds a row for a folder whose upload has failed. `retry` uploads it again, and returns the failure
   * if there is one. It is called when the user asks for it, and a few times after an interruption.
   */
  rejectFolder(
    name: string,
    parentId: string | null,
    failure: UploadFailure,
    retry: () => Promise<UploadFailure | undefined>,
  ): void;
  /** Continues an upload after the user's choice. Returns false if it is not waiting for one. */
  choose(id: string, action: 'update' | 'new' | 'cancel', candidateId?: string): boolean;
  /** Tries a failed upload again. Returns false if that is impossible. */
  retry(id: string): boolean;
  /** Removes the row of an upload that has ended. */
  dismiss(id: string): void;
  snapshot(): UploadsSnapshot;
  /** Call with the usage from each new listing. */
  noteUsage(usage: MyFilesUsage): void;
  /** Cancels and removes all uploads. Call when the user has changed, and before the app quits. */
  discard(): void;
}

export interface UploadQueueOptions extends FileUploadServices {
  readonly push: (snapshot: UploadsSnapshot) => void;
  /** Called when the file space has a new file or version. */
  readonly uploaded: () => void;
  /** Called when a file was replaced. Deletes the cached copies of the old version. */
  readonly replaced: (id: string) => Promise<void>;
  /** Called when the server refuses an upload because the user lacks the right to write. */
  readonly refused?: () => void;
  /** True to let the user choose what happens if a file with the same name exists. */
  readonly interactiveNames?: boolean;
  readonly wait?: Wait;
}

const DEFAULT_CONCURRENCY = 3;
/** Pause between two pushes to the page. A snapshot of a thousand uploads takes some milliseconds. */
const PUSH_PAUSE_MS = 250;

/**
 * Failures after which all uploads wait, because a server may be restarting and they would fail as
 * well.
 */
const TEMPORARY_FAILURES: readonly UploadFailure[] = ['offline', 'failed', 'storage-unavailable'];
/** Limit for a folder that fails although the server can be reached, such as by a web filter. */
const MAX_FOLDER_RETRIES = 4;

const RUNNING: readonly UploadStatus[] = ['preparing', 'uploading', 'completing'];
const DISMISSIBLE: readonly UploadStatus[] = ['done', 'skipped', 'failed'];

interface Entry {
  /** Returns false once the user who added the upload has signed out. */
  readonly isOwner: () => boolean;
  /** `source` is empty for a file that was rejected without an attempt. */
  upload: FileUpload;
  /** Replaced on each change and never modified, because snapshots refer to it. */
  view: UploadEntryView;
  /** Set for a folder. Uploads it again, which adds rows for its files. */
  readonly retryFolder?: () => Promise<UploadFailure | undefined>;
  /** Number of temporary failures after which the upload waits instead of ending. */
  retriesLeft: number;
}

type Change = Partial<UploadEntryView> & Pick<UploadEntryView, 'status'>;

export function createMyFilesUploadQueue(options: UploadQueueOptions): MyFilesUploadQueue {
  const { client, log, uploaded, refused, interactiveNames = false, wait = realWait } = options;
  const changed = throttle(PUSH_PAUSE_MS, () => options.push(snapshot()));
  const quota = createQuota();
  /** The rows that the user sees. */
  let entries: readonly Entry[] = [];
  const directEntries = new Set<Entry>();
  /**
   * Returns the queue for new versions of one file. The server can only handle one at a time, because the
   * pending upload has the id of the file.
   */
  let queueFor = onePerKey(createQueue);
  let discarded = new AbortController();
  /** Without pauses, a short interruption would make all uploads fail, one after another. */
  const pause = createPause({ isOver: isOnline, onOver: pump, wait });
  /** Number of uploads that were tried during a pause. */
  let testCount = 0;

  const snapshot = (): UploadsSnapshot => ({ uploads: entries.map(({ view }) => view) });
  const isRunning = ({ view }: Entry) => RUNNING.includes(view.status);
  const waiting = () => entries.filter(({ view }) => view.status === 'queued');
  const find = (id: string) => entries.find(({ view }) => view.id === id);

  function createEntry(upload: FileUpload, state: Change = { status: 'queued' }): Entry {
    const { name, parentId } = upload;
    const row = { id: randomUUID(), name, localName: name, parentId, byteSize: null, sentBytes: 0 };
    const view = { ...row, ...state };
    return { isOwner: createOwnerCheck(client), upload, view, retriesLeft: 0 };
  }

  /** Updates a row. Fields that only belong to the earlier status are removed. */
  function updateRow(entry: Entry, change: Change): void {
    const { id, name, localName, parentId, byteSize, sentBytes } = entry.view;
    entry.view = { id, name, localName, parentId, byteSize, sentBytes, ...change };
    if (entries.includes(entry)) changed();
  }

  function addRows(added: readonly Entry[]): number {
    entries = [...entries, ...added];
    if (added.length > 0) changed();
    pump();
    return added.length;
  }

  function remove(entry: Entry): void {
    entries = entries.filter((other) => other !== entry);
    changed();
  }

  function queueAgain(entry: Entry, upload: FileUpload): true {
    entry.upload = upload;
    updateRow(entry, { status: 'queued', sentBytes: 0 });
    pump();
    return true;
  }

  /** Lets one waiting upload go as a test if the server does not list the files. */
  async function isOnline(signal: AbortSignal): Promise<boolean> {
    if (waiting().length === 0) return true;
    // A gateway responds with an error while the server behind it cannot be reached.
    if (!['offline', 'failed'].includes((await client.list()).kind)) return true;
    testCount += 1;
    // Each time another one, because the server may have a problem with a single file.
    const entry = waiting()[testCount % waiting().length];
    return signal.aborted || !entry || runQueued(entry, true);
  }

  function pump(): void {
    if (pause.isActive()) return;
    const free = Math.max(0, DEFAULT_CONCURRENCY - entries.filter(isRunning).length);
    for (const entry of waiting().slice(0, free)) void runQueued(entry);
  }

  /** Returns false if the upload has failed because the server cannot be reached. */
  async function runQueued(entry: Entry, isTest = false): Promise<boolean> {
    const outcome = await run(entry, discarded.signal, 'my-files');
    return !entries.includes(entry) || finish(entry, outcome, isTest);
  }

  /** Shows how an attempt has ended. Returns false if the server cannot be reached. */
  function finish(entry: Entry, outcome: UploadOutcome, isTest = false): boolean {
    const isTemporary = outcome.kind === 'failed' && TEMPORARY_FAILURES.includes(outcome.failure);
    const waitsAgain = isTemporary && (isTest || entry.retriesLeft > 0);
    if (isTemporary && !isTest) entry.retriesLeft -= 1;
    if (waitsAgain) updateRow(entry, { status: 'queued', sentBytes: 0 });
    else if (outcome.kind === 'unwanted') remove(entry);
    else updateRow(entry, finalStateOf(entry, outcome));
    if (outcome.kind === 'failed') log(`[library] my-files upload stopped: ${outcome.failure}`);
    if (outcome.kind === 'skipped') log('[library] my-files upload stopped: duplicate-file');
    if (outcome.kind === 'done') pause.end();
    if (isTemporary) pause.begin();
    pump();
    return !isTemporary;
  }

  async function uploadDirect(
    upload: FileUpload,
    signal?: AbortSignal,
  ): Promise<DirectUploadResult> {
    const entry = createEntry(upload);
    directEntries.add(entry);
    const signals = [discarded.signal, signal].filter((one) => one !== undefined);
    const outcome = await run(entry, AbortSignal.any(signals), 'direct');
    directEntries.delete(entry);
    return resultOf(outcome);
  }

  async function run(
    entry: Entry,
    signal: AbortSignal,
    label: 'my-files' | 'direct',
  ): Promise<UploadOutcome> {
    const { isOwner, upload, view } = entry;
    updateRow(entry, { status: 'preparing', name: view.localName, sentBytes: 0 });
    const begin = async (): Promise<UploadOutcome> => {
      if (entry.retryFolder) {
        const failure = await entry.retryFolder();
        return failure ? { kind: 'failed', failure } : { kind: 'unwanted' };
      }
      return runFileUpload(options, {
        upload,
        isOwner,
        maxFileBytes: quota.maxFileBytes(),
        signal,
        show: (progress) => updateRow(entry, progress),
      });
    };
    const running = upload.replace ? queueFor(upload.replace.id)(begin) : begin();
    const outcome = await running.catch((error: unknown): UploadOutcome => {
      log(`[library] ${label} upload failed (${errorClassOf(error)})`);
      return { kind: 'failed', failure: 'failed' };
    });
    if (outcome.kind === 'failed') {
      if (outcome.usage) quota.update(outcome.usage);
      if (outcome.failure === 'forbidden') refused?.();
    } else if (outcome.kind === 'awaiting-choice') {
      entry.upload = { ...upload, confirmedSha256: outcome.sha256 };
    } else if (outcome.kind === 'done') {
      if (upload.replace) await clearCachedCopies(upload.replace.id);
      else quota.addUsed(entry.view.byteSize ?? 0);
    }
    // A skipped file may be new to the page, if the response to an earlier attempt was lost.
    if (outcome.kind === 'done' || outcome.kind === 'skipped') uploaded();
    if (outcome.kind === 'failed') showNewerVersion(outcome.failure);
    return outcome;
  }

  /** Lets the page list the files again, because it can only replace a version that it knows. */
  function showNewerVersion(failure: UploadFailure): void {
    if (failure === 'replace-conflict') uploaded();
  }

  /** Returns the final state of a row. */
  function finalStateOf(
    entry: Entry,
    outcome: Exclude<UploadOutcome, { kind: 'unwanted' }>,
  ): Change {
    if (outcome.kind === 'done') {
      return { status: 'done', ...(outcome.node && { name: outcome.node.name }) };
    }
    if (outcome.kind === 'skipped') return { status: 'skipped' };
    if (outcome.kind === 'awaiting-choice') {
      return { status: 'awaiting-choice', candidates: outcome.candidates };
    }
    const others = [...entries, ...directEntries].filter(
      (other) => other !== entry && isRunning(other),
    );
    const reserved = others.reduce((sum, { view }) => sum + (view.byteSize ?? 0), 0);
    return { status: 'failed', failure: outcome.failure, ...quota.limitsOf(outcome, reserved) };
  }

  /** Never rejects, because the upload itself has succeeded. */
  async function clearCachedCopies(id: string): Promise<void> {
    await options.replaced(id).catch((error: unknown) => {
      log(`[library] my-files replacement cache forget failed (${errorClassOf(error)})`);
    });
  }

  return Object.freeze<MyFilesUploadQueue>({
    add(paths, parentId, links = {}) {
      const namePolicy = interactiveNames ? 'ask' : undefined;
      return addRows(
        paths.map((source) => {
          const name = normalizedBaseName(source);
          return createEntry({ source, ...links, name, parentId, namePolicy });
        }),
      );
    },
    replace(source, { kind, id, sha256, name, parentId }) {
      if (kind !== 'file' || !sha256) return 0;
      return addRows([createEntry({ source, name, parentId, replace: { id, sha256 } })]);
    },
    reject(names, parentId, failure) {
      const state = { status: 'failed', failure } as const;
      addRows(names.map((name) => createEntry({ source: '', name, parentId }, state)));
      showNewerVersion(failure);
    },
    rejectFolder(name, parentId, failure, retryFolder) {
      const row = createEntry({ source: '', name, parentId });
      const entry: Entry = { ...row, retryFolder, retriesLeft: MAX_FOLDER_RETRIES };
      entries = [...entries, entry];
      finish(entry, { kind: 'failed', failure });
    },

    choose(id, action, candidateId) {
      const entry = find(id);
      if (entry?.view.status !== 'awaiting-choice' || !entry.isOwner()) return false;
      if (action === 'cancel') {
        remove(entry);
        return true;
      }
      if (action === 'new') {
        return queueAgain(entry, { ...entry.upload, namePolicy: 'new', replace: undefined });
      }
      const candidate = entry.view.candidates?.find((one) => one.id === candidateId);
      if (!candidate) return false;
      const { sha256, state, deletedAt } = candidate;
      const replace = { id: candidate.id, sha256, ...(state === 'deleted' && { deletedAt }) };
      return queueAgain(entry, { ...entry.upload, replace });
    },
    retry(id) {
      const entry = find(id);
      if (entry?.view.status !== 'failed') return false;
      const { upload, retryFolder } = entry;
      if (upload.source === '' && !retryFolder) return false;
      pause.end();
      if (!upload.namePolicy) return queueAgain(entry, upload);
      const { replace: _, confirmedSha256: __, ...rest } = upload;
      return queueAgain(entry, { ...rest, namePolicy: 'ask' });
    },
    dismiss(id) {
      const entry = find(id);
      if (entry && DISMISSIBLE.includes(entry.view.status)) remove(entry);
    },

    snapshot,
    noteUsage: quota.update,
    uploadFile: (
      source,
      parentId,
      signal,
      { name = normalizedBaseName(source), ...options } = {},
    ) => uploadDirect({ source, name, parentId, ...options }, signal),
    uploadBytes: (source, parentId, options, signal) =>
      uploadDirect({ source, parentId, ...options }, signal),

    discard() {
      quota.reset();
      queueFor = onePerKey(createQueue);
      discarded.abort();
      discarded = new AbortController();
      pause.end();
      if (entries.length === 0) return;
      entries = [];
      changed();
    },
  });
}

function resultOf(outcome: UploadOutcome): DirectUploadResult {
  switch (outcome.kind) {
    case 'done':
      return outcome.node
        ? { kind: 'uploaded', node: outcome.node }
        : { kind: 'failed', failure: 'failed' };
    case 'skipped':
      return outcome;
    case 'awaiting-choice': {
      const { candidates } = outcome;
      return { kind: 'failed', failure: 'upload-choice-required', candidates };
    }
    case 'failed':
      return { kind: 'failed', failure: outcome.failure };
    case 'unwanted':
      return { kind: 'failed', failure: 'signed-out' };
  }
}
