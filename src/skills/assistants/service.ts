import type { AppServerAccess } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import {
  CACHE_VERSION,
  createWorkspaceAssistantsFile,
  type WorkspaceAssistantsCache,
  type WorkspaceAssistantsRead,
} from './cache-file.ts';
import type { DropReason } from './records.ts';
import { fetchDeskAssistants } from './server-list.ts';

/** Keeps a copy of the workspace's assistants on this computer, where the harness reads them. */
export interface WorkspaceAssistants {
  /** Fetches the list now and then regularly. Settles after the first time. */
  start(): Promise<void>;
  /** Fetches the list, or joins a request that is already running. Never rejects. */
  refresh(): Promise<WorkspaceAssistantsRefresh>;
  /** Like refresh, but never returns a response that was requested before this call. */
  fetchLatest(): Promise<WorkspaceAssistantsRefresh>;
  /** Call on sign-out. Removes the list from this computer. */
  clearForSignOut(): Promise<void>;
  read(): Promise<WorkspaceAssistantsRead>;
  stop(): void;
}

export type WorkspaceAssistantsRefresh =
  | {
      readonly kind: 'updated';
      readonly count: number;
      /** The assistants that this app leaves out of the list, by their ids. */
      readonly dropped: ReadonlyMap<string, DropReason>;
    }
  /** The list could not be fetched, so the last one is kept. */
  | { readonly kind: 'kept'; readonly message: string };

export interface WorkspaceAssistantsOptions extends AppServerAccess {
  readonly userData: string;
  /** Returns null once sign-out has begun, so that a refresh does not restore the user's list. */
  readonly getSignedInUserId: () => string | null;
  readonly getOrganizationId: () => string | null;
  /** Returns the workspace that the server reports now. */
  readonly getWorkspaceSlug: () => Promise<string | null>;
  readonly pollIntervalMs: number;
  readonly logger: Log;
  /** Called when the list has changed. */
  readonly onChanged: () => void;
}

const SIGNED_OUT: WorkspaceAssistantsRefresh = {
  kind: 'kept',
  message: 'signed out during the read',
};

export function createWorkspaceAssistants(
  options: WorkspaceAssistantsOptions,
): WorkspaceAssistants {
  const { userData, getSignedInUserId, pollIntervalMs } = options;
  const file = createWorkspaceAssistantsFile(userData, options.logger);
  const log = (line: string) => options.logger(`workspace assistants: ${line}`);
  let current: Refresh | undefined;
  let timer: NodeJS.Timeout | undefined;
  let stopped = false;
  /** True if the last refresh failed. The log reports only the first failure in a row. */
  let failing = false;

  function notifyChanged(): void {
    try {
      options.onChanged();
    } catch (error) {
      log(`change listener failed (${describeError(error)})`);
    }
  }

  function removeList(reason: string): void {
    file.remove();
    notifyChanged();
    log(reason);
  }

  function keepList(message: string): WorkspaceAssistantsRefresh {
    if (!failing) log(`${message}; keeping the last list`);
    failing = true;
    return { kind: 'kept', message };
  }

  function refresh(): Promise<WorkspaceAssistantsRefresh> {
    if (current) return current.result;
    const abort = new AbortController();
    const result = refreshOnce(abort.signal)
      .catch((error: unknown): WorkspaceAssistantsRefresh => {
        const message = describeError(error);
        log(`refresh failed — stage=write (${message})`);
        return { kind: 'kept', message };
      })
      .finally(() => {
        if (current === started) current = undefined;
      });
    const started = { abort, result };
    current = started;
    return result;
  }

  async function refreshOnce(signal: AbortSignal): Promise<WorkspaceAssistantsRefresh> {
    const userId = getSignedInUserId();
    const accessToken = userId && (await options.session.getAccessToken());
    /** Check after each wait, because the user may have changed. */
    const hasLeft = () => signal.aborted || getSignedInUserId() !== userId;
    if (hasLeft()) return SIGNED_OUT;
    if (!userId || !accessToken) return keepList('nobody is signed in with a live token');

    const read = await file.read();
    if (hasLeft()) return SIGNED_OUT;
    let cached = read.kind === 'present' ? read.cache : undefined;
    const organizationId = options.getOrganizationId() ?? undefined;
    if (cached && cached.userId !== userId) {
      removeList('the cached list belonged to another user; dropped it');
      cached = undefined;
    } else if (cached && differs(cached.organizationId, organizationId)) {
      removeList("the organization changed; dropped the previous workspace's list");
      cached = undefined;
    }

    const slug = await options.getWorkspaceSlug();
    if (hasLeft()) return SIGNED_OUT;
    if (!slug) return keepList('no workspace slug from /api/workspace');
    if (cached && cached.slug !== slug) {
      removeList("the workspace changed; dropped the previous workspace's list");
      cached = undefined;
    }

    const fetched = await fetchDeskAssistants(options, { slug, signal, logger: options.logger });
    if (hasLeft()) return SIGNED_OUT;
    if (fetched.kind === 'unavailable') return keepList(fetched.message);
    if (fetched.kind === 'forbidden') log(`${fetched.message}; no workspace assistants`);
    const assistants = fetched.kind === 'ok' ? fetched.assistants : [];
    const fresh: WorkspaceAssistantsCache = {
      version: CACHE_VERSION,
      userId,
      ...(organizationId !== undefined && { organizationId }),
      slug,
      fetchedAt: Date.now(),
      assistants,
      ...(fetched.kind === 'ok' && fetched.canUpload && { canUpload: true }),
    };
    file.write(fresh);
    if (!cached || contentOf(cached) !== contentOf(fresh)) notifyChanged();
    if (failing) log('the list answers again');
    failing = false;
    const dropped = fetched.kind === 'ok' ? fetched.dropped : new Map();
    return { kind: 'updated', count: assistants.length, dropped };
  }

  async function poll(): Promise<void> {
    await refresh();
    if (!stopped) timer = setTimeout(poll, pollIntervalMs).unref();
  }

  return Object.freeze<WorkspaceAssistants>({
    start: poll,
    refresh,
    async fetchLatest() {
      await current?.result;
      return refresh();
    },
    async clearForSignOut() {
      current?.abort.abort();
      current = undefined;
      failing = false;
      removeList('signed out; removed the cached list');
    },
    read: file.read,
    stop() {
      stopped = true;
      clearTimeout(timer);
      current?.abort.abort();
    },
  });
}

interface Refresh {
  readonly abort: AbortController;
  readonly result: Promise<WorkspaceAssistantsRefresh>;
}

/** Compares two organizations. Returns false if one of them is not known. */
function differs(known: string | undefined, now: string | undefined): boolean {
  return known !== undefined && now !== undefined && known !== now;
}

/** Returns everything that users see of a list, to find out whether it has changed. */
function contentOf({ userId, slug, assistants, canUpload }: WorkspaceAssistantsCache): string {
  return JSON.stringify({ userId, slug, assistants, canUpload: canUpload === true });
}
