import { signedInWorkspace } from '../../account/index.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { AttentionTracker } from '../attention/tracker.ts';
import type { CloudSpaceFocus, CloudSpaceUpdate } from '../records.ts';
import type { CloudSpaceService } from '../service.ts';
import { type EventStreamOptions, followEvents, type StreamEnd } from './event-stream.ts';
import { createRefreshQueue } from './refresh-queue.ts';
import {
  type RefreshTarget,
  refreshTargetKey,
  refreshTargetOf,
  targetsOnScreen,
} from './refresh-target.ts';

/** Keeps what the page shows of the cloud space as it is at the server. */
export interface CloudSpaceRealtime {
  /** Follows the workspace that the person is signed in to, unless it does already. */
  start(): void;
  stop(): void;
  setFocus(focus: CloudSpaceFocus): void;
  currentFocus(): CloudSpaceFocus;
  /** Null while nothing is known. */
  connectionState(): 'live' | 'offline' | null;
  /** The computer has woken: does not wait for the next attempt. */
  retryNow(): void;
  subscribe(listener: (update: CloudSpaceUpdate) => void): Unsubscribe;
}

export interface CloudSpaceRealtimeOptions {
  readonly access: EventStreamOptions['access'];
  readonly service: Pick<CloudSpaceService, 'overview' | 'messages'>;
  readonly attention: Pick<AttentionTracker, 'refresh' | 'revalidate' | 'clear'>;
  /** The person's workspace has become another one. */
  readonly onMoved: () => void;
  readonly log: Log;
}

/** One workspace, as long as it is followed. */
interface Link {
  readonly slug: string;
  readonly over: AbortController;
  /** Whether the page may show what was true before the next stream. */
  behind: boolean;
  attempts: number;
  lastAttemptAt: number;
  /** Ends the wait for the next attempt. */
  retry?: (() => void) | undefined;
}

const FIRST_DELAY_MS = 2000;
const LONGEST_DELAY_MS = 60_000;
/** A stream that has lasted so long was a good one. */
const STABLE_MS = 60_000;
const RECHECK_MS = 180_000;

export function createCloudSpaceRealtime(options: CloudSpaceRealtimeOptions): CloudSpaceRealtime {
  const { access, service, attention, onMoved, log } = options;
  const updated = createSignal<[CloudSpaceUpdate]>((error) =>
    log(`update listener failed: ${errorClassOf(error)}`),
  );
  const rereads = createRefreshQueue({ isWanted, read, log });
  let link: Link | undefined;
  /** The last workspace that was followed, also when nothing follows it now. */
  let shown: string | undefined;
  let focus: CloudSpaceFocus = null;
  let state: 'live' | 'offline' | null = null;

  function isWanted(target: RefreshTarget): boolean {
    const onScreen = targetsOnScreen(focus).map(refreshTargetKey);
    return link !== undefined && onScreen.includes(refreshTargetKey(target));
  }

  async function read(target: RefreshTarget, signal: AbortSignal): Promise<void> {
    const tell = (update: CloudSpaceUpdate) => {
      if (!signal.aborted && isWanted(target)) updated.emit(update);
    };
    switch (target.kind) {
      case 'overview':
        return tell({ kind: 'overview', result: await service.overview() });
      case 'messages':
        return tell({ ...target, result: await service.messages(target.channelId) });
      case 'thread':
        return tell(target);
      case 'attention':
        return attention.refresh();
    }
  }

  async function follow(mine: Link): Promise<void> {
    const { signal } = mine.over;
    while (!signal.aborted) {
      const end = await attempt(mine);
      if (signal.aborted) return;
      if (end === 'offline') reportOffline();
      if (end === 'signed-out' && !signedInWorkspace(access.session)) {
        link = undefined;
        return;
      }
      const delay = end === 'signed-out' ? LONGEST_DELAY_MS : FIRST_DELAY_MS * 2 ** mine.attempts;
      mine.attempts += 1;
      const { promise: due, resolve: retry } = Promise.withResolvers<void>();
      const timer = setTimeout(retry, scattered(Math.min(LONGEST_DELAY_MS, delay)));
      mine.retry = retry;
      await due;
      clearTimeout(timer);
      mine.retry = undefined;
    }
  }

  async function attempt(mine: Link): Promise<StreamEnd> {
    let openedAt = Number.POSITIVE_INFINITY;
    let recheck: NodeJS.Timeout | undefined;
    const recheckLater = () => {
      recheck = setTimeout(() => {
        attention.revalidate();
        recheckLater();
      }, scattered(RECHECK_MS));
    };
    mine.lastAttemptAt = Date.now();
    const end = await followEvents({
      access,
      slug: mine.slug,
      signal: mine.over.signal,
      onOpened() {
        openedAt = Date.now();
        recheckLater();
        reportLive(mine);
      },
      onNotice(notice) {
        const target = refreshTargetOf(notice);
        if (target && link === mine) rereads.request(target);
      },
      log,
    });
    clearTimeout(recheck);
    if (Date.now() - openedAt >= STABLE_MS) mine.attempts = 0;
    return end;
  }

  function reportLive(mine: Link): void {
    const behind = mine.behind || state === 'offline';
    mine.behind = true;
    if (state !== 'live') {
      state = 'live';
      updated.emit({ kind: 'connection', state });
    }
    if (behind) targetsOnScreen(focus).forEach(rereads.request);
  }

  function reportOffline(): void {
    if (state === 'offline') return;
    state = 'offline';
    attention.clear();
    updated.emit({ kind: 'connection', state });
  }

  function leave(): void {
    rereads.forget();
    link?.over.abort();
    link?.retry?.();
    link = undefined;
  }

  return Object.freeze<CloudSpaceRealtime>({
    start() {
      const slug = signedInWorkspace(access.session);
      if (slug === undefined || link?.slug === slug) return;
      const moved = shown !== undefined && shown !== slug;
      leave();
      if (moved) onMoved();
      shown = slug;
      const over = new AbortController();
      link = { slug, over, behind: moved, attempts: 0, lastAttemptAt: 0 };
      void follow(link);
    },
    stop() {
      leave();
      shown = undefined;
      focus = null;
      state = null;
      updated.emit({ kind: 'reset' });
    },
    setFocus(next) {
      if (!focus && next && link && state === 'live') attention.revalidate();
      focus = next;
      const since = Date.now() - (link?.lastAttemptAt ?? 0);
      if (next && since >= FIRST_DELAY_MS) link?.retry?.();
    },
    currentFocus: () => focus,
    connectionState: () => state,
    retryNow: () => link?.retry?.(),
    subscribe: updated.subscribe,
  });
}

/** A quarter more or less, so that many computers don't ask in step. */
const scattered = (milliseconds: number) => Math.round(milliseconds * (0.75 + Math.random() / 2));
