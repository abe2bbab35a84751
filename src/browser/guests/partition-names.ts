import type { SessionState } from '../../account/session.ts';
import { sha256Of } from '../../common/sha256.ts';

/** Whose logins the guests use. */
export type BrowserIdentity =
  | { readonly kind: 'nobody' }
  | { readonly kind: 'user'; readonly id: string }
  /** Signed in, but nobody could tell them from another person later. */
  | { readonly kind: 'unknown-user' };

export function browserIdentityOf(state: SessionState): BrowserIdentity {
  if (state.status !== 'signed-in') return { kind: 'nobody' };
  const id = state.user?.id;
  return id ? { kind: 'user', id } : { kind: 'unknown-user' };
}

/** The names of partitions that are ours to delete. */
const OWNED_NAME = /^zavro-browser-[\da-z-]+$/;
const LASTING = 'persist:';

export function isAppPartitionName(name: string): boolean {
  return OWNED_NAME.test(name);
}

/** Tells people apart without naming them. */
export function browserUserKey(id: string): string {
  return digest('zavro-desk/sidebar-browser/user', id);
}

/** With which the names of all partitions of that user begin, until they sign out. */
export function ownedPrefix(userKey: string, slot: string): string {
  return `zavro-browser-${userKey.slice(0, 12)}-${slot}-`;
}

/** What the names of a user's partitions are made of. */
export interface PartitionOwner {
  readonly prefix: string;
  readonly slot: string;
}

export function persistentPartitionName(
  { prefix, slot }: PartitionOwner,
  workspaceKey: string,
): string {
  const workspace = digest('zavro-desk/sidebar-browser/workspace', slot, workspaceKey);
  return `${LASTING}${prefix}${workspace.slice(0, 12)}`;
}

export function belongsToOwner(partition: string, { prefix }: PartitionOwner): boolean {
  return partition.startsWith(LASTING + prefix);
}

/** The others are kept in memory. */
export function isPersistentPartition(partition: string): boolean {
  return partition.startsWith(LASTING);
}

function digest(...parts: readonly string[]): string {
  return sha256Of(parts.join('\0'));
}
