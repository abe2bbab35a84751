import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { AttentionSnapshot, AttentionState, CloudSpaceResult } from '../records.ts';
import type { CloudSpaceService } from '../service.ts';
import { foldAttentionSnapshot } from './fold-snapshot.ts';

/** The one copy of what the person has not read, while the cloud space is in use. */
export interface AttentionTracker {
  /** Null while nothing is known. */
  current(): AttentionState | null;
  /** Reads it anew. Settles when no further read is due, and never fails. */
  refresh(): Promise<void>;
  /** The same, unless it was read a moment ago. */
  revalidate(): void;
  markRead(messageIds: readonly string[]): Promise<CloudSpaceResult<AttentionState>>;
  markUnread(messageIds: readonly string[]): Promise<CloudSpaceResult<AttentionState>>;
  markThreadRead(rootId: string): Promise<CloudSpaceResult<AttentionState>>;
  /** The server cannot be reached, so nobody knows. */
  clear(): void;
  /** It belongs to somebody else from now on. */
  reset(): void;
  subscribe(listener: (state: AttentionState | null) => void): Unsubscribe;
}

export interface AttentionTrackerOptions {
  readonly service: Pick<
    CloudSpaceService,
    'attention' | 'markAttentionRead' | 'markAttentionUnread' | 'markThreadAttentionRead'
  >;
  readonly showBadge: (count: number) => void;
  readonly log: Log;
}

const STALE_MS = 15_000;

export function createCloudSpaceAttentionTracker(
  options: AttentionTrackerOptions,
): AttentionTracker {
  const { service, showBadge, log } = options;
  const published = createSignal<[AttentionState | null]>((error) =>
    log(`attention listener failed: ${errorClassOf(error)}`),
  );
  let latest: AttentionState | null = null;
  let readAt = Number.NEGATIVE_INFINITY;
  let reading: Promise<void> | undefined;
  let again = false;
  /** Another one since somebody else's reminders count. */
  let owner = {};
  /** Another one also since nobody could know them. Answers from before are dropped. */
  let era = {};
  /** Another one since each mark: what was asked before may be older than it. */
  let knowledge = {};

  function publish(state: AttentionState | null): void {
    latest = state;
    showBadge(state?.total ?? 0);
    published.emit(state);
  }

  function refresh(): Promise<void> {
    again = true;
    if (!reading) {
      const loop = readWhileAsked(era).finally(() => {
        if (reading === loop) reading = undefined;
      });
      reading = loop;
    }
    return reading;
  }

  async function readWhileAsked(mine: object): Promise<void> {
    while (again && era === mine) {
      again = false;
      await read();
    }
  }

  async function read(): Promise<void> {
    const asked = { era, knowledge };
    readAt = Date.now();
    try {
      const answer = await service.attention();
      if (era !== asked.era) return;
      if (knowledge !== asked.knowledge) again = true;
      else if (answer.kind === 'ok') publish(answer.value);
      else if (answer.kind === 'signed-out' && latest) publish(null);
    } catch (error) {
      log(`attention read threw: ${errorClassOf(error)}`);
    }
  }

  async function mark(
    change: Promise<CloudSpaceResult<AttentionSnapshot>>,
    { justRead, bringsBack = false }: { justRead?: readonly string[]; bringsBack?: boolean } = {},
  ): Promise<CloudSpaceResult<AttentionState>> {
    const asked = { owner, era, knowledge };
    const answer = await change.catch((error) => {
      log(`attention mark threw: ${errorClassOf(error)}`);
      return { kind: 'failed' } as const;
    });
    if (owner !== asked.owner) return { kind: 'signed-out' };
    if (answer.kind !== 'ok') return answer;
    const { attention, complete } = foldAttentionSnapshot(latest, answer.value, justRead);
    if (era === asked.era) {
      const newest = knowledge === asked.knowledge;
      knowledge = {};
      if (newest) publish(attention);
      if (!newest || !complete || bringsBack) void refresh();
    }
    return { kind: 'ok', value: attention };
  }

  function forget(): void {
    era = {};
    reading = undefined;
    again = false;
  }

  return Object.freeze<AttentionTracker>({
    current: () => latest,
    refresh,
    revalidate() {
      // The clock may have been set back since.
      if (Math.abs(Date.now() - readAt) >= STALE_MS) void refresh();
    },
    markRead: (ids) => mark(service.markAttentionRead(ids), { justRead: ids }),
    markUnread: (ids) => mark(service.markAttentionUnread(ids), { bringsBack: true }),
    markThreadRead: (rootId) => mark(service.markThreadAttentionRead(rootId)),
    clear() {
      forget();
      if (latest) publish(null);
      else showBadge(0);
    },
    reset() {
      owner = {};
      readAt = Number.NEGATIVE_INFINITY;
      forget();
      publish(null);
    },
    subscribe: published.subscribe,
  });
}
