import { sha256Of } from '../../common/sha256.ts';
import type { MyFilesClient } from '../contracts.ts';
import type { MyFilesOwner } from '../records.ts';

/** Names the folder of an owner's copies, in which both spaces may keep theirs. */
export function ownerFolder(
  owner: MyFilesOwner,
  space: 'my-files' | 'team-space' = 'my-files',
): string {
  const names = [owner.slug, owner.userId ?? null];
  if (space === 'team-space') names.unshift(space);
  return sha256Of(JSON.stringify(names)).slice(0, 24);
}

/** Whose the files are, in words that pages and the agent keep; null when nobody can tell. */
export function myFilesRecentScope(owner: MyFilesOwner | null): string | null {
  return owner?.userId ? `${owner.slug}/${owner.userId}` : null;
}

export function teamSpaceRecentScope(owner: MyFilesOwner | null): string | null {
  const scope = myFilesRecentScope(owner);
  return scope && `team-space:${scope}`;
}

/** Returns a function that tells whether the current owner still is. Call it after each wait. */
export function createOwnerCheck({ owner }: Pick<MyFilesClient, 'owner'>): () => boolean {
  const current = owner();
  return () => (current ? !current.signal.aborted : owner() === null);
}
