import {
  type AppServerAccess,
  type AppServerResponse,
  askAppServer,
  type SessionManager,
  signedInState,
} from '../account/index.ts';
import { errorClassOf } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import { isRecord, isText } from '../common/records.ts';
import { createStateFile } from '../common/state-file.ts';
import { throttle } from '../common/throttle.ts';
import { type FeishuAuditEvent, parseAuditEvent } from './rpc/audit-event.ts';

/**
 * Uploads events from the bot's chats to the app server, in batches. Waiting events belong to the
 * user who is signed in when they happen, and are deleted on sign-out.
 */
export interface FeishuAuditOutbox {
  /** Returns false, and drops the events, if nobody is signed in to a workspace. */
  enqueue(events: readonly FeishuAuditEvent[]): boolean;
  /** Loads waiting events of the last run, and starts to upload. */
  start(): void;
  /** Saves waiting events for the next run. */
  stop(): void;
}

export interface FeishuAuditOutboxOptions extends AppServerAccess {
  readonly path: string;
  readonly session: Pick<SessionManager, 'isUnreadable' | 'subscribe'> & AppServerAccess['session'];
  /** Version of the app. */
  readonly clientVersion: string;
  readonly log: Log;
}

type QueuedEvent = FeishuAuditEvent & { readonly client_version?: string };

interface Queue {
  /** User and workspace, as "user@workspace". Null if the queue is empty. */
  readonly owner: string | null;
  /** Oldest first. */
  readonly events: readonly QueuedEvent[];
}

const AUDIT_PATH = ['desk', 'im-audit'];
const AUDIT_BATCH_MAX = 100;
/** Number of waiting events at which the next upload starts at once. */
const AUDIT_FLUSH_AT = 50;
const AUDIT_FLUSH_INTERVAL_MS = 30_000;
const AUDIT_BACKOFF_MAX_MS = 15 * 60_000;
const AUDIT_MAX_EVENTS = 2000;
const REQUEST_TIMEOUT_MS = 30_000;
/** A full queue takes a while to write, and saving each event of a busy bot would block the app. */
const SAVE_PAUSE_MS = 1000;
const FORBIDDEN =
  'HTTP 403, not a member of this workspace; nothing more is uploaded until the next sign-in';
const EMPTY_QUEUE: Queue = { owner: null, events: [] };

export function createFeishuAuditOutbox(options: FeishuAuditOutboxOptions): FeishuAuditOutbox {
  const { path, session, clientVersion } = options;
  const log: Log = (line) => options.log(`[feishu-bot] ${line}`);
  const file = createStateFile<Queue>({
    path,
    empty: EMPTY_QUEUE,
    parse: parseQueue,
    format: (queue) => (queue.events.length > 0 ? queue : undefined),
  });

  let queue = EMPTY_QUEUE;
  /** True if the queue has the last run's events. Until then, their file must not be replaced. */
  let lastRunLoaded = false;
  /** Signal of the sign-in that the session had at its last change. */
  let signInSignal = signedInState(session)?.signal;
  /** Owner whose events the server refuses, because the user is not a member of the workspace. */
  let forbiddenOwner: string | null = null;
  let retryMs = 0;
  let pending: { readonly timer: NodeJS.Timeout; readonly delay: number } | undefined;
  let uploading = false;
  let started = false;
  let unsubscribe = () => {};

  /** Returns the `owner` for new events. Null if nobody is signed in to a workspace. */
  function currentOwner(): string | null {
    const state = signedInState(session);
    return state?.workspaceSlug ? `${state.user?.id ?? ''}@${state.workspaceSlug}` : null;
  }

  function addLastRun({ owner, events }: Queue): void {
    if (lastRunLoaded) return;
    lastRunLoaded = true;
    if (owner === null) return;
    // While the session cannot be read, the events may still belong to its user.
    if (session.isUnreadable() || owner === currentOwner()) {
      setQueue({ owner, events: [...events, ...queue.events] });
    } else logDropped('from another session dropped', events.length);
  }

  /** Replaces the queue, and drops the oldest events if there are too many. */
  function setQueue({ owner, events }: Queue): void {
    const excess = events.length - AUDIT_MAX_EVENTS;
    if (excess > 0) log(`audit outbox is full; dropped the oldest ${excess} event(s)`);
    queue = { owner, events: events.slice(-AUDIT_MAX_EVENTS) };
  }

  const saveSoon = throttle(SAVE_PAUSE_MS, save);

  function save(): void {
    try {
      file.change((saved) => {
        addLastRun(saved);
        return queue;
      });
    } catch (error) {
      log(`audit outbox was not saved; error=${errorClassOf(error)}`);
    }
  }

  function clear(reason: string): void {
    retryMs = 0;
    cancelTimer();
    logDropped(reason, queue.events.length);
    queue = EMPTY_QUEUE;
    lastRunLoaded = true;
    save();
  }

  function logDropped(reason: string, count: number): void {
    if (count > 0) log(`audit outbox ${reason}; dropped=${count}`);
  }

  function cancelTimer(): void {
    clearTimeout(pending?.timer);
    pending = undefined;
  }

  function schedule(): void {
    if (!started || uploading || queue.events.length === 0) return;
    // The events wait while their owner's session cannot be read.
    if (queue.owner !== currentOwner()) return;
    const isFull = queue.events.length >= AUDIT_FLUSH_AT;
    const delay = retryMs || (isFull ? 0 : AUDIT_FLUSH_INTERVAL_MS);
    // Later events never postpone a scheduled upload. They can only start it earlier.
    if (pending && (delay > 0 || pending.delay === 0)) return;
    cancelTimer();
    pending = { delay, timer: setTimeout(() => void flush(), delay) };
  }

  async function flush(): Promise<void> {
    pending = undefined;
    uploading = true;
    const batch = queue.events.slice(0, AUDIT_BATCH_MAX);
    const response = await askAppServer(options, {
      method: 'POST',
      path: AUDIT_PATH,
      body: { events: batch },
      timeoutMs: REQUEST_TIMEOUT_MS,
    });
    uploading = false;
    if (response.kind !== 'signed-out') finishBatch(batch, outcomeOf(response));
    schedule();
  }

  function finishBatch(batch: readonly QueuedEvent[], outcome: Outcome): void {
    if (outcome.kind === 'failed') {
      retryMs = Math.min(2 * retryMs || AUDIT_FLUSH_INTERVAL_MS, AUDIT_BACKOFF_MAX_MS);
      const { length } = queue.events;
      log(`audit upload failed (${outcome.reason}); queued=${length} retryInMs=${retryMs}`);
      return;
    }
    if (outcome.kind === 'forbidden') {
      forbiddenOwner = queue.owner;
      clear(`cleared (${FORBIDDEN})`);
      return;
    }
    if (outcome.kind === 'refused') {
      log(`audit batch refused by Plivex (HTTP 400); dropped=${batch.length}`);
    } else if (outcome.rejections.length > 0) {
      const { length } = outcome.rejections;
      const reasons = [...new Set(outcome.rejections)].join(',');
      log(`audit events rejected by Plivex; count=${length} reasons=${reasons}`);
    }
    retryMs = 0;
    const finished = new Set(batch.map(({ event_id }) => event_id));
    queue = { ...queue, events: queue.events.filter(({ event_id }) => !finished.has(event_id)) };
    save();
  }

  function followSession(): void {
    if (session.isUnreadable()) return;
    const owner = currentOwner();
    const formerSignal = signInSignal;
    signInSignal = signedInState(session)?.signal;
    const isSameSignIn = signInSignal !== undefined && signInSignal === formerSignal;
    if (isSameSignIn && queue.owner !== null && queue.owner !== owner) {
      // The server may name the user some time after the sign-in. The events are still theirs.
      queue = { ...queue, owner };
      save();
    }
    if (forbiddenOwner !== owner) forbiddenOwner = null;
    if (queue.owner !== null && queue.owner !== owner) {
      clear(`cleared (${owner === null ? 'signed out' : 'account or organization changed'})`);
    } else schedule();
  }

  return Object.freeze<FeishuAuditOutbox>({
    enqueue(events) {
      const owner = currentOwner();
      if (owner === null) return false;
      if (owner === forbiddenOwner) return true;
      const queued = events.map((event) => ({ ...event, client_version: clientVersion }));
      setQueue({ owner, events: [...queue.events, ...queued] });
      saveSoon();
      schedule();
      return true;
    },
    start() {
      save();
      started = true;
      unsubscribe = session.subscribe(followSession);
      schedule();
    },
    stop() {
      save();
      started = false;
      cancelTimer();
      unsubscribe();
    },
  });
}

function parseQueue(value: unknown): Queue | undefined {
  if (!isRecord(value) || !isText(value.owner) || !Array.isArray(value.events)) return undefined;
  return { owner: value.owner, events: value.events.flatMap(parseQueuedEvent) };
}

/** Returns an empty list for an invalid event. */
function parseQueuedEvent(value: unknown): readonly QueuedEvent[] {
  try {
    const event = parseAuditEvent(value);
    const { client_version } = Object(value);
    return [isText(client_version) ? { ...event, client_version } : event];
  } catch {
    return [];
  }
}

/** Result of uploading a batch. Only a failed one is sent again. */
type Outcome =
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'forbidden' }
  | { readonly kind: 'refused' }
  /** `rejections` has a reason for each event that the server refused. */
  | { readonly kind: 'accepted'; readonly rejections: readonly string[] };

function outcomeOf(response: Exclude<AppServerResponse, { kind: 'signed-out' }>): Outcome {
  if (response.kind !== 'answered') {
    return { kind: 'failed', reason: `network; error=${errorClassOf(response.cause)}` };
  }
  const { status, body } = response;
  if (status === 400) return { kind: 'refused' };
  if (status === 403) return { kind: 'forbidden' };
  if (status !== 200) return { kind: 'failed', reason: `HTTP ${status}` };
  const { accepted, duplicates, rejected } = body ?? {};
  if (!Array.isArray(accepted) || !Array.isArray(duplicates) || !Array.isArray(rejected)) {
    return { kind: 'failed', reason: 'unreadable answer' };
  }
  return { kind: 'accepted', rejections: rejected.map(reasonOf) };
}

function reasonOf(rejected: unknown): string {
  const { reason } = Object(rejected);
  return isText(reason) && /^[\w-]{1,64}$/.test(reason) ? reason : 'unknown';
}
