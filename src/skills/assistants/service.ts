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

/** Keeps the assistants of the person's workspace on this computer, where the agent reads them. */
export interface WorkspaceAssistants {
  /** Fetches them, and from then on again and again. Settles after the first time. */
  start(): Promise<void>;
  /** One at a time: whoever asks meanwhile gets the same answer. Never fails. */
  refresh(): Promise<WorkspaceAssistantsRefresh>;
  /** Like refresh, but never returns a response that was requested before this call. */
  fetchLatest(): Promise<WorkspaceAssistantsRefresh>;
  /** The person leaves, and nothing of their list may stay. */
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
  /** The last list stands, for this reason. */
  | { readonly kind: 'kept'; readonly message: string };

export interface WorkspaceAssistantsOptions extends AppServerAccess {
  readonly userData: string;
  /** Returns null once sign-out has begun, so that a refresh does not restore the user's list. */
  readonly getSignedInUserId: () => string | null;
  readonly getOrganizationId: () => string | null;
  /** As the server says now. */
  readonly getWorkspaceSlug: () => Promise<string | null>;
  readonly pollIntervalMs: number;
  readonly logger: Log;
  /** Called when the list has changed. */
  readonly onChanged: () => void;
}

const GONE: WorkspaceAssistantsRefresh = {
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
  /** The last refresh has kept the old list, and the log has said so. */
  let failing = false;

  function tellChanged(): void {
    try {
      options.onChanged();
    } catch (error) {
      log(`change listener failed (${describeError(error)})`);
    }
  }

  function drop(why: string): void {
    file.remove();
    tellChanged();
    log(why);
  }

  function keep(message: string): WorkspaceAssistantsRefresh {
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
    /** After each wait somebody else may be there, with a list of their own. */
    const isGone = () => signal.aborted || getSignedInUserId() !== userId;
    if (isGone()) return GONE;
    if (!userId || !accessToken) return keep('nobody is signed in with a live token');

    const read = await file.read();
    if (isGone()) return GONE;
    let cached = read.kind === 'present' ? read.cache : undefined;
    const organizationId = options.getOrganizationId() ?? undefined;
    if (cached && cached.userId !== userId) {
      drop('the cached list belonged to another user; dropped it');
      cached = undefined;
    } else if (cached && differs(cached.organizationId, organizationId)) {
      drop("the organization changed; dropped the previous workspace's list");
      cached = undefined;
    }

    const slug = await options.getWorkspaceSlug();
    if (isGone()) return GONE;
    if (!slug) return keep('no workspace slug from /api/workspace');
    if (cached && cached.slug !== slug) {
      drop("the workspace changed; dropped the previous workspace's list");
      cached = undefined;
    }

    const answer = await fetchDeskAssistants(options, { slug, signal, logger: options.logger });
    if (isGone()) return GONE;
    if (answer.kind === 'unavailable') return keep(answer.message);
    if (answer.kind === 'forbidden') log(`${answer.message}; no workspace assistants`);
    const assistants = answer.kind === 'ok' ? answer.assistants : [];
    const fresh: WorkspaceAssistantsCache = {
      version: CACHE_VERSION,
      userId,
      ...(organizationId !== undefined && { organizationId }),
      slug,
      fetchedAt: Date.now(),
      assistants,
      ...(answer.kind === 'ok' && answer.canUpload && { canUpload: true }),
    };
    file.write(fresh);
    if (!cached || contentOf(cached) !== contentOf(fresh)) tellChanged();
    if (failing) log('the list answers again');
    failing = false;
    const dropped = answer.kind === 'ok' ? answer.dropped : new Map();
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
      drop('signed out; removed the cached list');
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

/** Where one of them is not known, nothing tells them apart. */
function differs(known: string | undefined, now: string | undefined): boolean {
  return known !== undefined && now !== undefined && known !== now;
}

/** What people see of a list. When it was fetched is no news to them. */
function contentOf({ userId, slug, assistants, canUpload }: WorkspaceAssistantsCache): string {
  return JSON.stringify({ userId, slug, assistants, canUpload: canUpload === true });
}
