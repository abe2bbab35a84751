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

/** Keeps the page up to date with the server, through the server's event stream. */
export interface CloudSpaceRealtime {
  /** Connects to the user's workspace. Does nothing if already connected to it. */
  start(): void;
  stop(): void;
  setFocus(focus: CloudSpaceFocus): void;
  currentFocus(): CloudSpaceFocus;
  /** Null until the first connection succeeds or fails. */
  connectionState(): 'live' | 'offline' | null;
  /** Reconnects. Call when the computer wakes: sleep breaks a connection without closing it. */
  retryNow(): void;
  subscribe(listener: (update: CloudSpaceUpdate) => void): Unsubscribe;
}

export interface CloudSpaceRealtimeOptions {
  readonly access: EventStreamOptions['access'];
  readonly service: Pick<CloudSpaceService, 'overview' | 'messages'>;
  readonly attention: Pick<AttentionTracker, 'refresh' | 'revalidate' | 'clear'>;
  /** Called when the user has switched to another workspace. */
  readonly onWorkspaceChanged: () => void;
  /** Called with the server's time whenever the event stream opens. */
  readonly onConnected: (serverTime: number) => void;
  readonly log: Log;
}

/** Connection to one workspace, including its retries. */
interface Connection {
  readonly slug: string;
  readonly controller: AbortController;
  /** Whether the page may show outdated data. If so, the next stream refreshes everything shown. */
  mayBeStale: boolean;
  attempts: number;
  lastAttemptAt: number;
  /** Ends the delay before the next retry. */
  retry?: (() => void) | undefined;
}

const FIRST_RETRY_DELAY_MS = 2000;
const MAX_RETRY_DELAY_MS = 60_000;
/**
 * Time after which an open stream counts as stable. The next retry delay then starts from its
 * minimum.
 */
const STABLE_CONNECTION_MS = 60_000;
const ATTENTION_RECHECK_MS = 180_000;

export function createCloudSpaceRealtime(options: CloudSpaceRealtimeOptions): CloudSpaceRealtime {
  const { access, service, attention, onWorkspaceChanged, onConnected, log } = options;
  const updated = createSignal<[CloudSpaceUpdate]>((error) =>
    log(`update listener failed: ${errorClassOf(error)}`),
  );
  const refreshQueue = createRefreshQueue({ isWanted, read, log });
  let current: Connection | undefined;
  /** Slug of the latest connection, even if closed. Shows whether the user switched workspaces. */
  let lastSlug: string | undefined;
  let focus: CloudSpaceFocus = null;
  let state: 'live' | 'offline' | null = null;

  function isWanted(target: RefreshTarget): boolean {
    const onScreen = targetsOnScreen(focus).map(refreshTargetKey);
    return current !== undefined && onScreen.includes(refreshTargetKey(target));
  }

  async function read(target: RefreshTarget, signal: AbortSignal): Promise<void> {
    const publish = (update: CloudSpaceUpdate) => {
      if (!signal.aborted && isWanted(target)) updated.emit(update);
    };
    switch (target.kind) {
      case 'overview':
        return publish({ kind: 'overview', result: await service.overview() });
      case 'messages':
        return publish({ ...target, result: await service.messages(target.channelId) });
      case 'thread':
        return publish(target);
      case 'attention':
        return attention.refresh();
    }
  }

  async function keepConnected(connection: Connection): Promise<void> {
    const { signal } = connection.controller;
    while (!signal.aborted) {
      const end = await connectOnce(connection);
      if (signal.aborted) return;
      if (end === 'offline') reportOffline();
      if (end === 'signed-out' && !signedInWorkspace(access.session)) {
        current = undefined;
        return;
      }
      const delay =
        end === 'signed-out' ? MAX_RETRY_DELAY_MS : FIRST_RETRY_DELAY_MS * 2 ** connection.attempts;
      connection.attempts += 1;
      const { promise: due, resolve: retry } = Promise.withResolvers<void>();
      const timer = setTimeout(retry, withJitter(Math.min(MAX_RETRY_DELAY_MS, delay)));
      connection.retry = retry;
      await due;
      clearTimeout(timer);
      connection.retry = undefined;
    }
  }

  async function connectOnce(connection: Connection): Promise<StreamEnd> {
    let openedAt = Number.POSITIVE_INFINITY;
    let recheck: NodeJS.Timeout | undefined;
    const recheckLater = () => {
      recheck = setTimeout(() => {
        attention.revalidate();
        recheckLater();
      }, withJitter(ATTENTION_RECHECK_MS));
    };
    connection.lastAttemptAt = Date.now();
    const end = await followEvents({
      access,
      slug: connection.slug,
      signal: connection.controller.signal,
      onOpened(serverTime) {
        openedAt = Date.now();
        if (serverTime !== undefined) onConnected(serverTime);
        recheckLater();
        reportLive(connection);
      },
      onNotice(notice) {
        const target = refreshTargetOf(notice);
        if (target && current === connection) refreshQueue.request(target);
      },
      log,
    });
    clearTimeout(recheck);
    if (Date.now() - openedAt >= STABLE_CONNECTION_MS) connection.attempts = 0;
    return end;
  }

  function reportLive(connection: Connection): void {
    const mayBeStale = connection.mayBeStale || state === 'offline';
    connection.mayBeStale = true;
    if (state !== 'live') {
      state = 'live';
      updated.emit({ kind: 'connection', state });
    }
    if (mayBeStale) targetsOnScreen(focus).forEach(refreshQueue.request);
  }

  function reportOffline(): void {
    if (state === 'offline') return;
    state = 'offline';
    attention.clear();
    updated.emit({ kind: 'connection', state });
  }

  function connect(slug: string, mayBeStale: boolean): void {
    disconnect();
    const controller = new AbortController();
    current = { slug, controller, mayBeStale, attempts: 0, lastAttemptAt: 0 };
    void keepConnected(current);
  }

  function disconnect(): void {
    refreshQueue.cancelAll();
    current?.controller.abort();
    current?.retry?.();
    current = undefined;
  }

  return Object.freeze<CloudSpaceRealtime>({
    start() {
      const slug = signedInWorkspace(access.session);
      if (slug === undefined || current?.slug === slug) return;
      const moved = lastSlug !== undefined && lastSlug !== slug;
      if (moved) onWorkspaceChanged();
      lastSlug = slug;
      connect(slug, moved);
    },
    stop() {
      disconnect();
      lastSlug = undefined;
      focus = null;
      state = null;
      updated.emit({ kind: 'reset' });
    },
    setFocus(next) {
      if (!focus && next && current && state === 'live') attention.revalidate();
      focus = next;
      const since = Date.now() - (current?.lastAttemptAt ?? 0);
      if (next && since >= FIRST_RETRY_DELAY_MS) current?.retry?.();
    },
    currentFocus: () => focus,
    connectionState: () => state,
    retryNow() {
      if (current) connect(current.slug, true);
    },
    subscribe: updated.subscribe,
  });
}

/** Varies the delay by 25 percent, so that many computers don't reconnect at the same moment. */
const withJitter = (milliseconds: number) => Math.round(milliseconds * (0.75 + Math.random() / 2));
