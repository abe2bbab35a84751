import type { SessionState } from '../../account/session.ts';
import { sha256Of } from '../../common/sha256.ts';

/** The user whose logins the guests use. */
export type BrowserIdentity =
  | { readonly kind: 'nobody' }
  | { readonly kind: 'user'; readonly id: string }
  /** Signed in, but without an ID by which the app could recognize the same user later. */
  | { readonly kind: 'unknown-user' };

export function browserIdentityOf(state: SessionState): BrowserIdentity {
  if (state.status !== 'signed-in') return { kind: 'nobody' };
  const id = state.user?.id;
  return id ? { kind: 'user', id } : { kind: 'unknown-user' };
}

/** Matches partitions of this app, which it may delete. */
const OWNED_NAME = /^zavro-browser-[\da-z-]+$/;
const PERSISTENT_PREFIX = 'persist:';

export function isAppPartitionName(name: string): boolean {
  return OWNED_NAME.test(name);
}

/** Returns a hash of the user's ID, so that the disk does not reveal the ID. */
export function browserUserKey(id: string): string {
  return digest('zavro-desk/sidebar-browser/user', id);
}

/** Returns the common prefix of all partition names of a user, until that user signs out. */
export function ownedPrefix(userKey: string, slot: string): string {
  return `zavro-browser-${userKey.slice(0, 12)}-${slot}-`;
}

/** Parts from which the names of a user's partitions are made. */
export interface PartitionOwner {
  readonly prefix: string;
  readonly slot: string;
}

export function persistentPartitionName(
  { prefix, slot }: PartitionOwner,
  workspaceKey: string,
): string {
  const workspace = digest('zavro-desk/sidebar-browser/workspace', slot, workspaceKey);
  return `${PERSISTENT_PREFIX}${prefix}${workspace.slice(0, 12)}`;
}

export function belongsToOwner(partition: string, { prefix }: PartitionOwner): boolean {
  return partition.startsWith(PERSISTENT_PREFIX + prefix);
}

/** Returns true if the partition is stored on disk, not only in memory. */
export function isPersistentPartition(partition: string): boolean {
  return partition.startsWith(PERSISTENT_PREFIX);
}

function digest(...parts: readonly string[]): string {
  return sha256Of(parts.join('\0'));
}
