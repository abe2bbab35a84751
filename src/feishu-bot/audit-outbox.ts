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
 * What happened in the bot's chats, on its way to the workspace's server. It belongs to whoever is signed
 * in when it happens, and goes with them.
 */
export interface FeishuAuditOutbox {
  /** False when there is nobody whose it could be. */
  enqueue(events: readonly FeishuAuditEvent[]): boolean;
  /** Takes up what the last run has left, and uploads from now on. */
  start(): void;
  /** What is not uploaded stays for the next run. */
  stop(): void;
}

export interface FeishuAuditOutboxOptions extends AppServerAccess {
  readonly path: string;
  readonly session: Pick<SessionManager, 'isUnreadable' | 'subscribe'> & AppServerAccess['session'];
  /** Of the app. */
  readonly clientVersion: string;
  readonly log: Log;
}

type QueuedEvent = FeishuAuditEvent & { readonly client_version?: string };

interface Queue {
  /** Null while nothing is held. */
  readonly owner: string | null;
  /** The oldest first. */
  readonly events: readonly QueuedEvent[];
}

const AUDIT_PATH = ['desk', 'im-audit'];
const AUDIT_BATCH_MAX = 100;
/** So many are not kept waiting. */
const AUDIT_FLUSH_AT = 50;
const AUDIT_FLUSH_INTERVAL_MS = 30_000;
const AUDIT_BACKOFF_MAX_MS = 15 * 60_000;
const AUDIT_MAX_EVENTS = 2000;
const REQUEST_TIMEOUT_MS = 30_000;
const SAVE_PAUSE_MS = 1000;
const FORBIDDEN =
  'HTTP 403, not a member of this workspace; nothing more is uploaded until the next sign-in';
const NOTHING: Queue = { owner: null, events: [] };

export function createFeishuAuditOutbox(options: FeishuAuditOutboxOptions): FeishuAuditOutbox {
  const { path, session, clientVersion } = options;
  const log: Log = (line) => options.log(`[feishu-bot] ${line}`);
  const file = createStateFile<Queue>({
    path,
    empty: NOTHING,
    parse: parseQueue,
    format: (kept) => (kept.events.length > 0 ? kept : undefined),
  });

  let queue = NOTHING;
  /** What the last run has left is part of the queue. Until it can be read, its file stays as it is. */
  let takenUp = false;
  /** Signal of the sign-in that the session had at its last change. */
  let followed = signedInState(session)?.signal;
  /** Not a member of their workspace: nobody there wants their events. */
  let forbidden: string | null = null;
  let retryMs = 0;
  let pending: { readonly timer: NodeJS.Timeout; readonly delay: number } | undefined;
  let uploading = false;
  let started = false;
  let unsubscribe = () => {};

  /** Returns the owner as the file names it. Null if nobody is signed in to a workspace. */
  function currentOwner(): string | null {
    const state = signedInState(session);
    return state?.workspaceSlug ? `${state.user?.id ?? ''}@${state.workspaceSlug}` : null;
  }

  function takeUp({ owner, events }: Queue): void {
    if (takenUp) return;
    takenUp = true;
    if (owner === null) return;
    // Whoever cannot be told from a stranger keeps their events until somebody signs in.
    if (session.isUnreadable() || owner === currentOwner()) {
      hold({ owner, events: [...events, ...queue.events] });
    } else tellDropped('from another session dropped', events.length);
  }

  function hold({ owner, events }: Queue): void {
    const excess = events.length - AUDIT_MAX_EVENTS;
    if (excess > 0) log(`audit outbox is full; dropped the oldest ${excess} event(s)`);
    queue = { owner, events: events.slice(-AUDIT_MAX_EVENTS) };
  }

  /** A full queue takes a while to write, and a busy bot would hold up the app with each event. */
  const saveSoon = throttle(SAVE_PAUSE_MS, save);

  function save(): void {
    try {
      file.change((left) => {
        takeUp(left);
        return queue;
      });
    } catch (error) {
      log(`audit outbox was not saved; error=${errorClassOf(error)}`);
    }
  }

  function clear(why: string): void {
    retryMs = 0;
    cancelTimer();
    tellDropped(why, queue.events.length);
    queue = NOTHING;
    takenUp = true;
    save();
  }

  function tellDropped(why: string, count: number): void {
    if (count > 0) log(`audit outbox ${why}; dropped=${count}`);
  }

  function cancelTimer(): void {
    clearTimeout(pending?.timer);
    pending = undefined;
  }

  function schedule(): void {
    if (!started || uploading || queue.events.length === 0) return;
    // Of somebody whose session cannot be read yet: they wait for their owner.
    if (queue.owner !== currentOwner()) return;
    const full = queue.events.length >= AUDIT_FLUSH_AT;
    const delay = retryMs || (full ? 0 : AUDIT_FLUSH_INTERVAL_MS);
    // Later events never postpone what is due; they can only bring it forward.
    if (pending && (delay > 0 || pending.delay === 0)) return;
    cancelTimer();
    pending = { delay, timer: setTimeout(() => void flush(), delay) };
  }

  async function flush(): Promise<void> {
    pending = undefined;
    uploading = true;
    const batch = queue.events.slice(0, AUDIT_BATCH_MAX);
    const answer = await askAppServer(options, {
      method: 'POST',
      path: AUDIT_PATH,
      body: { events: batch },
      timeoutMs: REQUEST_TIMEOUT_MS,
    });
    uploading = false;
    if (answer.kind !== 'signed-out') settle(batch, outcomeOf(answer));
    schedule();
  }

  function settle(batch: readonly QueuedEvent[], outcome: Outcome): void {
    if (outcome.kind === 'failed') {
      retryMs = Math.min(2 * retryMs || AUDIT_FLUSH_INTERVAL_MS, AUDIT_BACKOFF_MAX_MS);
      const { length } = queue.events;
      log(`audit upload failed (${outcome.reason}); queued=${length} retryInMs=${retryMs}`);
      return;
    }
    if (outcome.kind === 'forbidden') {
      forbidden = queue.owner;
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
    const done = new Set(batch.map(({ event_id }) => event_id));
    queue = { ...queue, events: queue.events.filter(({ event_id }) => !done.has(event_id)) };
    save();
  }

  function followSession(): void {
    if (session.isUnreadable()) return;
    const owner = currentOwner();
    const former = followed;
    followed = signedInState(session)?.signal;
    if (followed && followed === former && queue.owner !== null && queue.owner !== owner) {
      // After sign-in, the server may name the user only later. The events are still theirs.
      queue = { ...queue, owner };
      save();
    }
    if (forbidden !== owner) forbidden = null;
    if (queue.owner !== null && queue.owner !== owner) {
      clear(`cleared (${owner === null ? 'signed out' : 'account or organization changed'})`);
    } else schedule();
  }

  return Object.freeze<FeishuAuditOutbox>({
    enqueue(events) {
      const owner = currentOwner();
      if (owner === null) return false;
      if (owner === forbidden) return true;
      const queued = events.map((event) => ({ ...event, client_version: clientVersion }));
      hold({ owner, events: [...queue.events, ...queued] });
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

/** None for what is no event any more. */
function parseQueuedEvent(value: unknown): readonly QueuedEvent[] {
  try {
    const event = parseAuditEvent(value);
    const { client_version } = Object(value);
    return [isText(client_version) ? { ...event, client_version } : event];
  } catch {
    return [];
  }
}

/** What became of a batch: it is to be sent again, or is done with. */
type Outcome =
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'forbidden' }
  | { readonly kind: 'refused' }
  /** With a word for each event that the server did not want. */
  | { readonly kind: 'taken'; readonly rejections: readonly string[] };

function outcomeOf(answer: Exclude<AppServerResponse, { kind: 'signed-out' }>): Outcome {
  if (answer.kind !== 'answered') {
    return { kind: 'failed', reason: `network; error=${errorClassOf(answer.cause)}` };
  }
  const { status, body } = answer;
  if (status === 400) return { kind: 'refused' };
  if (status === 403) return { kind: 'forbidden' };
  if (status !== 200) return { kind: 'failed', reason: `HTTP ${status}` };
  const { accepted, duplicates, rejected } = body ?? {};
  if (!Array.isArray(accepted) || !Array.isArray(duplicates) || !Array.isArray(rejected)) {
    return { kind: 'failed', reason: 'unreadable answer' };
  }
  return { kind: 'taken', rejections: rejected.map(reasonOf) };
}

function reasonOf(rejected: unknown): string {
  const { reason } = Object(rejected);
  return isText(reason) && /^[\w-]{1,64}$/.test(reason) ? reason : 'unknown';
}
