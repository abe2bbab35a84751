import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RequestSender } from '../../common/page-channel.ts';
import type { AgentBlockReason, GuestFilterFacts } from '../../page-automation/index.ts';
import { isAllowedGuestNavigation, isWorkspaceKey } from '../../page-automation/index.ts';
import type { Guest, GuestOptions } from '../../platform/index.ts';
import { DESKTOP_BROWSER_IPC, type GuestReservation } from './channels.ts';
import {
  type BrowserIdentity,
  belongsToOwner,
  isPersistentPartition,
  persistentPartitionName,
} from './partition-names.ts';
import type { BrowserPartitionStore, PartitionLog } from './partition-store.ts';

const MAX_LEASES_PER_OWNER = 64;
const RELEASE_LIMIT_MS = 5000;

/** Given with the lease of an agent's tab, which is held to stricter rules. */
export interface AgentLeaseHooks {
  onNavigationBlocked(reason: AgentBlockReason, url: string, isMainFrame: boolean): void;
}

export interface BrowserGuestsOptions {
  readonly storage: Pick<BrowserPartitionStore, 'scope' | 'adopt' | 'forget'>;
  readonly openGuest: (options: GuestOptions) => Promise<Guest>;
  /** Of what the pages of a partition have left in the browser. */
  readonly erase: (partition: string) => Promise<void>;
  /** Decides by `GuestFilterFacts`. */
  readonly filterScript: string;
  /** The addresses of the app's own services, which no page may reach. */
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
  /** From the moment that a web view has proved the lease; no other can. */
  opening: Promise<Guest> | undefined;
  guest: Guest | undefined;
  readonly bound: PromiseWithResolvers<Guest>;
}

interface Owner {
  gone: boolean;
  /** By the workspace's key. */
  readonly ephemeral: Map<string, string>;
}

/**
 * The web pages in the agent's page: tabs of the person's own, and those of the agent's sessions.
 * Each begins with a lease, which says whose logins the guest has and what it may reach.
 */
export class BrowserGuests {
  readonly #options: BrowserGuestsOptions;
  readonly #leases = new Map<string, GuestLease>();
  readonly #owners = new WeakMap<RequestSender, Owner>();
  /** Partitions of guests of this run: the browser remembers what was in them. */
  readonly #used = new Set<string>();

  constructor(options: BrowserGuestsOptions) {
    this.#options = options;
  }

  /** With hooks for the agent. The workspace's key can be anything that a page has sent. */
  async acquire(
    document: RequestSender,
    workspaceKey: unknown,
    hooks?: AgentLeaseHooks,
  ): Promise<GuestReservation> {
    if (!isWorkspaceKey(workspaceKey)) {
      throw new Error('desktop browser: a workspace storage identity is required');
    }
    const owner = this.#ownerOf(document);
    const scope = await this.#options.storage.scope();
    if (owner.gone) throw new Error('desktop browser: the requesting document went away');
    if (this.#leasesWhere((lease) => lease.owner === document).length >= MAX_LEASES_PER_OWNER) {
      throw new Error('desktop browser: too many open browser tabs');
    }
    if (scope.kind === 'closed') throw new Error('desktop browser: nobody is signed in');
    const partition =
      scope.kind === 'persistent'
        ? persistentPartitionName(scope, workspaceKey)
        : ephemeralPartition(owner, workspaceKey);
    const id = randomUUID();
    const bound = Promise.withResolvers<Guest>();
    // Nobody may wait for it.
    bound.promise.catch(() => {});
    const lease = { id, owner: document, partition, hooks, bound };
    this.#leases.set(id, { ...lease, opening: undefined, guest: undefined });
    return { lease: id, partition };
  }

  /** Settles when the lease's web view stands; rejects when the lease ends before that. */
  async guestOf(id: string): Promise<Guest> {
    const lease = this.#leases.get(id);
    if (!lease) throw new Error('desktop browser: unknown guest lease');
    return lease.bound.promise;
  }

  /** The same user as before keeps their logins and tabs; those of anybody else go. */
  async adoptIdentity(identity: BrowserIdentity): Promise<void> {
    const scope = await this.#options.storage.adopt(identity);
    const foreign = (partition: string) =>
      isPersistentPartition(partition) &&
      !(scope.kind === 'persistent' && belongsToOwner(partition, scope));
    await this.#closeAll(({ partition }) => foreign(partition));
    const left = [...this.#used].filter(foreign);
    await this.#eraseAll(left);
    // The browser has made their folders anew for that.
    if (left.length > 0) await this.#options.storage.adopt(identity);
  }

  async signOut(): Promise<void> {
    await this.#closeAll(() => true);
    await this.#eraseAll([...this.#used]);
    await this.#options.storage.forget();
  }

  /** Closes the lease's guest, if there is one. The lease can be anything that a page has sent. */
  async release(document: RequestSender, id: unknown): Promise<void> {
    if (typeof id !== 'string') throw new Error('desktop browser: invalid guest lease');
    const lease = this.#leases.get(id);
    if (!lease) return;
    if (lease.owner !== document) {
      throw new Error('desktop browser: guest belongs to another window');
    }
    await this.#close(lease);
  }

  /** Opens the guest for a web view of the page. Each lease serves once. */
  async attach(document: RequestSender, id: string, partition: string): Promise<Guest> {
    const lease = this.#leases.get(id);
    if (lease?.owner !== document || lease.opening || lease.partition !== partition) {
      throw new Error('desktop browser: the web view has no lease of its own');
    }
    this.#used.add(partition);
    lease.opening = this.#open(lease);
    try {
      const guest = await lease.opening;
      if (this.#leases.get(lease.id) !== lease) throw leaseEnded();
      lease.guest = guest;
      lease.bound.resolve(guest);
      return guest;
    } catch (error) {
      this.#end(lease);
      throw error;
    }
  }

  /** Nothing for a lease of another document, and before its web view stands. */
  guestIn(document: RequestSender, id: string): Guest | undefined {
    const lease = this.#leases.get(id);
    return lease?.owner === document ? lease.guest : undefined;
  }

  async #open(lease: GuestLease): Promise<Guest> {
    const { owner, partition, hooks } = lease;
    const { openGuest, filterScript, protectedUrls } = this.#options;
    const facts: GuestFilterFacts = {
      user: hooks ? 'agent' : 'person',
      protectedUrls: protectedUrls(),
    };
    const guest = await openGuest({ partition, filter: { script: filterScript, facts } });
    guest.onClosed(() => this.#end(lease));
    guest.onRefused(({ reason, address, resource }) => {
      const isMainFrame = resource === 'main-frame';
      if (!isMainFrame && resource !== 'sub-frame') return;
      hooks?.onNavigationBlocked(reason as AgentBlockReason, address, isMainFrame);
    });
    guest.onNewWindow((address) => {
      // An agent has one tab.
      if (hooks || !isAllowedGuestNavigation(address, protectedUrls())) return;
      const request = { lease: lease.id, url: new URL(address).href };
      owner.push(DESKTOP_BROWSER_IPC.openRequested, request);
    });
    return guest;
  }

  #ownerOf(document: RequestSender): Owner {
    const known = this.#owners.get(document);
    if (known) return known;
    const owner: Owner = { gone: false, ephemeral: new Map() };
    this.#owners.set(document, owner);
    document.onGone(() => {
      owner.gone = true;
      const partitions = [...owner.ephemeral.values()].filter((name) => this.#used.has(name));
      void this.#closeAll((lease) => lease.owner === document).then(() =>
        this.#eraseAll(partitions),
      );
    });
    return owner;
  }

  #leasesWhere(test: (lease: GuestLease) => boolean): readonly GuestLease[] {
    return [...this.#leases.values()].filter(test);
  }

  async #closeAll(test: (lease: GuestLease) => boolean): Promise<void> {
    await Promise.all(this.#leasesWhere(test).map((lease) => this.#close(lease)));
  }

  #end(lease: GuestLease): void {
    this.#leases.delete(lease.id);
    lease.bound.reject(leaseEnded());
  }

  /** Settles when the guest is gone, or is given up. */
  async #close(lease: GuestLease): Promise<void> {
    this.#end(lease);
    // One that is still opening closes as soon as it is there.
    const closed = lease.opening?.then(closeGuest, () => {});
    if (!closed) return;
    const { releaseTimeoutMs = RELEASE_LIMIT_MS, log } = this.#options;
    const limit = sleep(releaseTimeoutMs, 'limit' as const, { ref: false });
    if ((await Promise.race([closed, limit])) === 'limit') {
      log(`[browser] guest did not report destruction within ${releaseTimeoutMs}ms`);
    }
  }

  async #eraseAll(partitions: readonly string[]): Promise<void> {
    const { erase, log } = this.#options;
    const erased = partitions.map((partition) => {
      this.#used.delete(partition);
      return erase(partition).catch((error: unknown) =>
        log('[browser] clearing a released browser partition failed', error),
      );
    });
    await Promise.all(erased);
  }
}

/** Settles when it is gone. */
function closeGuest(guest: Guest): Promise<void> {
  return new Promise((resolve) => {
    if (guest.destroyed) return resolve();
    guest.onClosed(resolve);
    guest.close();
  });
}

function ephemeralPartition({ ephemeral }: Owner, workspaceKey: string): string {
  const name = ephemeral.get(workspaceKey) ?? `zavro-sidebar-browser-${randomUUID()}`;
  ephemeral.set(workspaceKey, name);
  return name;
}

function leaseEnded(): Error {
  return new Error('desktop browser: the guest lease ended before its guest attached');
}
