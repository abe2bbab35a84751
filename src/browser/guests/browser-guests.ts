import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RequestSender } from '../../common/page-channel.ts';
import type { AgentBlockReason, GuestFilterFacts } from '../../page-automation/index.ts';
import { isAllowedGuestNavigation, isWorkspaceKey } from '../../page-automation/index.ts';
import type { Guest, GuestOptions } from '../../platform/index.ts';
import { DESKTOP_BROWSER_IPC, type GuestReservation } from './page-api.ts';
import {
  type BrowserIdentity,
  belongsToOwner,
  isPersistentPartition,
  persistentPartitionName,
} from './partition-names.ts';
import type { BrowserPartitionStore, PartitionLog } from './partition-store.ts';

const MAX_LEASES_PER_OWNER = 64;
const RELEASE_TIMEOUT_MS = 5000;

/**
 * Callbacks for an agent's tab. A lease with hooks also has the stricter address rules for agents.
 */
export interface AgentLeaseHooks {
  onNavigationBlocked(reason: AgentBlockReason, url: string, isMainFrame: boolean): void;
}

export interface BrowserGuestsOptions {
  readonly storage: Pick<BrowserPartitionStore, 'scope' | 'adopt' | 'forget'>;
  readonly openGuest: (options: GuestOptions) => Promise<Guest>;
  /** Deletes all data that pages have stored in a partition. */
  readonly erase: (partition: string) => Promise<void>;
  /** Source of the request filter, which receives `GuestFilterFacts`. */
  readonly filterScript: string;
  /** Returns the addresses of the app's own services, which no page may reach. */
  readonly protectedUrls: () => readonly string[];
  readonly log: PartitionLog;
  readonly releaseTimeoutMs?: number;
}

interface GuestLease {
  readonly id: string;
  /** The document that shows the guest. */
  readonly owner: RequestSender;
  readonly partition: string;
  readonly hooks: AgentLeaseHooks | undefined;
  /** Set when a web view has claimed the lease. Each lease can be claimed once. */
  opening: Promise<Guest> | undefined;
  guest: Guest | undefined;
  readonly bound: PromiseWithResolvers<Guest>;
}

interface DocumentState {
  gone: boolean;
  /** Maps workspace keys to the names of in-memory partitions. */
  readonly ephemeralPartitions: Map<string, string>;
}

/**
 * Manages the guests in the agent's page: the user's own browser tabs and the tabs of agent
 * sessions. Each guest starts with a lease, which determines its partition (and so its logins) and
 * its address rules.
 */
export class BrowserGuests {
  readonly #options: BrowserGuestsOptions;
  readonly #leases = new Map<string, GuestLease>();
  readonly #documents = new WeakMap<RequestSender, DocumentState>();
  /** Partitions that had a guest in this run. The browser keeps their data in memory. */
  readonly #usedPartitions = new Set<string>();

  constructor(options: BrowserGuestsOptions) {
    this.#options = options;
  }

  /**
   * Reserves a guest. Pass hooks for an agent's tab. The workspace key is unchecked input from a
   * page.
   */
  async acquire(
    document: RequestSender,
    workspaceKey: unknown,
    hooks?: AgentLeaseHooks,
  ): Promise<GuestReservation> {
    if (!isWorkspaceKey(workspaceKey)) {
      throw new Error('desktop browser: a workspace storage identity is required');
    }
    const state = this.#stateOf(document);
    const scope = await this.#options.storage.scope();
    if (state.gone) throw new Error('desktop browser: the requesting document went away');
    if (this.#leasesWhere((lease) => lease.owner === document).length >= MAX_LEASES_PER_OWNER) {
      throw new Error('desktop browser: too many open browser tabs');
    }
    if (scope.kind === 'closed') throw new Error('desktop browser: nobody is signed in');
    const partition =
      scope.kind === 'persistent'
        ? persistentPartitionName(scope, workspaceKey)
        : ephemeralPartition(state, workspaceKey);
    const id = randomUUID();
    const bound = Promise.withResolvers<Guest>();
    // Avoids an unhandled rejection if nobody calls `guestOf`.
    bound.promise.catch(() => {});
    const lease = { id, owner: document, partition, hooks, bound };
    this.#leases.set(id, { ...lease, opening: undefined, guest: undefined });
    return { lease: id, partition };
  }

  /** Resolves when the lease's web view has its guest. Rejects if the lease ends before that. */
  async guestOf(id: string): Promise<Guest> {
    const lease = this.#leases.get(id);
    if (!lease) throw new Error('desktop browser: unknown guest lease');
    return lease.bound.promise;
  }

  /**
   * Closes the tabs and deletes the logins of every other user. The same user as before keeps them.
   */
  async adoptIdentity(identity: BrowserIdentity): Promise<void> {
    const scope = await this.#options.storage.adopt(identity);
    const isForeign = (partition: string) =>
      isPersistentPartition(partition) &&
      !(scope.kind === 'persistent' && belongsToOwner(partition, scope));
    await this.#closeLeases(({ partition }) => isForeign(partition));
    const leftPartitions = [...this.#usedPartitions].filter(isForeign);
    await this.#erasePartitions(leftPartitions);
    // Erasing has created their folders again.
    if (leftPartitions.length > 0) await this.#options.storage.adopt(identity);
  }

  async signOut(): Promise<void> {
    await this.#closeLeases(() => true);
    await this.#erasePartitions([...this.#usedPartitions]);
    await this.#options.storage.forget();
  }

  /** Ends a lease and closes its guest. The ID is unchecked input from a page. */
  async release(document: RequestSender, id: unknown): Promise<void> {
    if (typeof id !== 'string') throw new Error('desktop browser: invalid guest lease');
    const lease = this.#leases.get(id);
    if (!lease) return;
    if (lease.owner !== document) {
      throw new Error('desktop browser: guest belongs to another window');
    }
    await this.#closeLease(lease);
  }

  /** Opens the guest for a web view of the page. Each lease can be used once. */
  async attach(document: RequestSender, id: string, partition: string): Promise<Guest> {
    const lease = this.#leases.get(id);
    if (lease?.owner !== document || lease.opening || lease.partition !== partition) {
      throw new Error('desktop browser: the web view has no lease of its own');
    }
    this.#usedPartitions.add(partition);
    lease.opening = this.#openGuest(lease);
    try {
      const guest = await lease.opening;
      if (this.#leases.get(lease.id) !== lease) throw leaseEnded();
      lease.guest = guest;
      lease.bound.resolve(guest);
      return guest;
    } catch (error) {
      this.#endLease(lease);
      throw error;
    }
  }

  /** Returns undefined if the lease belongs to another document, or has no guest yet. */
  guestIn(document: RequestSender, id: string): Guest | undefined {
    const lease = this.#leases.get(id);
    return lease?.owner === document ? lease.guest : undefined;
  }

  async #openGuest(lease: GuestLease): Promise<Guest> {
    const { owner, partition, hooks } = lease;
    const { openGuest, filterScript, protectedUrls } = this.#options;
    const facts: GuestFilterFacts = {
      tabOf: hooks ? 'agent' : 'user',
      protectedUrls: protectedUrls(),
    };
    const guest = await openGuest({ partition, filter: { script: filterScript, facts } });
    guest.onClosed(() => this.#endLease(lease));
    guest.onRefused(({ reason, address, resource }) => {
      const isMainFrame = resource === 'main-frame';
      if (!isMainFrame && resource !== 'sub-frame') return;
      hooks?.onNavigationBlocked(reason as AgentBlockReason, address, isMainFrame);
    });
    guest.onNewWindow((address) => {
      // An agent's session has a single tab.
      if (hooks || !isAllowedGuestNavigation(address, protectedUrls())) return;
      const request = { lease: lease.id, url: new URL(address).href };
      owner.push(DESKTOP_BROWSER_IPC.openRequested, request);
    });
    return guest;
  }

  #stateOf(document: RequestSender): DocumentState {
    const known = this.#documents.get(document);
    if (known) return known;
    const state: DocumentState = { gone: false, ephemeralPartitions: new Map() };
    this.#documents.set(document, state);
    document.onGone(() => {
      state.gone = true;
      const partitions = [...state.ephemeralPartitions.values()].filter((name) =>
        this.#usedPartitions.has(name),
      );
      void this.#closeLeases((lease) => lease.owner === document).then(() =>
        this.#erasePartitions(partitions),
      );
    });
    return state;
  }

  #leasesWhere(test: (lease: GuestLease) => boolean): readonly GuestLease[] {
    return [...this.#leases.values()].filter(test);
  }

  async #closeLeases(test: (lease: GuestLease) => boolean): Promise<void> {
    await Promise.all(this.#leasesWhere(test).map((lease) => this.#closeLease(lease)));
  }

  #endLease(lease: GuestLease): void {
    this.#leases.delete(lease.id);
    lease.bound.reject(leaseEnded());
  }

  /** Resolves when the guest has closed, or after the timeout for that. */
  async #closeLease(lease: GuestLease): Promise<void> {
    this.#endLease(lease);
    // A guest that is still opening is closed as soon as it exists.
    const closed = lease.opening?.then(closeGuest, () => {});
    if (!closed) return;
    const { releaseTimeoutMs = RELEASE_TIMEOUT_MS, log } = this.#options;
    const limit = sleep(releaseTimeoutMs, 'limit' as const, { ref: false });
    if ((await Promise.race([closed, limit])) === 'limit') {
      log(`[browser] guest did not report destruction within ${releaseTimeoutMs}ms`);
    }
  }

  async #erasePartitions(partitions: readonly string[]): Promise<void> {
    const { erase, log } = this.#options;
    const erased = partitions.map((partition) => {
      this.#usedPartitions.delete(partition);
      return erase(partition).catch((error: unknown) =>
        log('[browser] clearing a released browser partition failed', error),
      );
    });
    await Promise.all(erased);
  }
}

/** Resolves when the guest has closed. */
function closeGuest(guest: Guest): Promise<void> {
  return new Promise((resolve) => {
    if (guest.destroyed) return resolve();
    guest.onClosed(resolve);
    guest.close();
  });
}

function ephemeralPartition({ ephemeralPartitions }: DocumentState, workspaceKey: string): string {
  const name = ephemeralPartitions.get(workspaceKey) ?? `zavro-sidebar-browser-${randomUUID()}`;
  ephemeralPartitions.set(workspaceKey, name);
  return name;
}

function leaseEnded(): Error {
  return new Error('desktop browser: the guest lease ended before its guest attached');
}
