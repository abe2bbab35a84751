import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { AttentionSnapshot, AttentionState, CloudSpaceResult } from '../records.ts';
import type { CloudSpaceService } from '../service.ts';
import { foldAttentionSnapshot } from './fold-snapshot.ts';

/** The only cache of the user's unread reminders. It is filled while the cloud space is active. */
export interface AttentionTracker {
  /** Null until the reminders are loaded, and while the server is unreachable. */
  current(): AttentionState | null;
  /** Fetches the reminders. Settles once no further fetch is needed, and never rejects. */
  refresh(): Promise<void>;
  /** Calls `refresh` unless the reminders were fetched a moment ago. */
  revalidate(): void;
  markRead(messageIds: readonly string[]): Promise<CloudSpaceResult<AttentionState>>;
  markUnread(messageIds: readonly string[]): Promise<CloudSpaceResult<AttentionState>>;
  markThreadRead(rootId: string): Promise<CloudSpaceResult<AttentionState>>;
  /** Drops the reminders while the server is unreachable, because they may be out of date. */
  clear(): void;
  /** Drops the reminders because the next ones may belong to another user or workspace. */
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
  let refreshedAt = Number.NEGATIVE_INFINITY;
  let reading: Promise<void> | undefined;
  let refreshRequested = false;
  /**
   * Replaced whenever the cached reminders become invalid. Responses to requests of an older
   * generation are dropped.
   */
  let generation = {};
  /**
   * Replaced whenever reminders are marked as read or unread. A response that was requested earlier
   * may not include the change.
   */
  let markGeneration = {};

  function publish(state: AttentionState | null): void {
    latest = state;
    showBadge(state?.total ?? 0);
    published.emit(state);
  }

  function refresh(): Promise<void> {
    refreshRequested = true;
    if (!reading) {
      const loop = refreshUntilCurrent(generation).finally(() => {
        if (reading === loop) reading = undefined;
      });
      reading = loop;
    }
    return reading;
  }

  async function refreshUntilCurrent(startGeneration: object): Promise<void> {
    while (refreshRequested && generation === startGeneration) {
      refreshRequested = false;
      await read();
    }
  }

  async function read(): Promise<void> {
    const atRequest = { generation, markGeneration };
    refreshedAt = Date.now();
    try {
      const result = await service.attention();
      if (generation !== atRequest.generation) return;
      if (markGeneration !== atRequest.markGeneration) refreshRequested = true;
      else if (result.kind === 'ok') publish(result.value);
      else if (result.kind === 'signed-out' && latest) publish(null);
    } catch (error) {
      log(`attention read threw: ${errorClassOf(error)}`);
    }
  }

  async function mark(
    change: Promise<CloudSpaceResult<AttentionSnapshot>>,
    { justRead, addsUnread = false }: { justRead?: readonly string[]; addsUnread?: boolean } = {},
  ): Promise<CloudSpaceResult<AttentionState>> {
    const atRequest = { generation, markGeneration };
    const result = await change.catch((error) => {
      log(`attention mark threw: ${errorClassOf(error)}`);
      return { kind: 'failed' } as const;
    });
    if (result.kind !== 'ok') return result;
    const { attention, complete } = foldAttentionSnapshot(latest, result.value, justRead);
    if (generation === atRequest.generation) {
      const newest = markGeneration === atRequest.markGeneration;
      markGeneration = {};
      if (newest) publish(attention);
      if (!newest || !complete || addsUnread) void refresh();
    }
    return { kind: 'ok', value: attention };
  }

  function invalidate(): void {
    generation = {};
    reading = undefined;
    refreshRequested = false;
  }

  return Object.freeze<AttentionTracker>({
    current: () => latest,
    refresh,
    revalidate() {
      // The difference is negative if the system clock was set back.
      if (Math.abs(Date.now() - refreshedAt) >= STALE_MS) void refresh();
    },
    markRead: (ids) => mark(service.markAttentionRead(ids), { justRead: ids }),
    markUnread: (ids) => mark(service.markAttentionUnread(ids), { addsUnread: true }),
    markThreadRead: (rootId) => mark(service.markThreadAttentionRead(rootId)),
    clear() {
      invalidate();
      if (latest) publish(null);
      else showBadge(0);
    },
    reset() {
      refreshedAt = Number.NEGATIVE_INFINITY;
      invalidate();
      publish(null);
    },
    subscribe: published.subscribe,
  });
}
