import { sha256Of } from '../../common/sha256.ts';
import type { MyFilesClient } from '../contracts.ts';
import type { MyFilesOwner } from '../records.ts';

/**
 * Returns the name of the folder for copies of an owner's files. It differs for each file space.
 */
export function ownerFolder(
  owner: MyFilesOwner,
  space: 'my-files' | 'team-space' = 'my-files',
): string {
  const names = [owner.slug, owner.userId ?? null];
  if (space === 'team-space') names.unshift(space);
  return sha256Of(JSON.stringify(names)).slice(0, 24);
}

/** Returns the text by which pages tell owners apart. Null if the user is unknown. */
export function myFilesRecentScope(owner: MyFilesOwner | null): string | null {
  return owner?.userId ? `${owner.slug}/${owner.userId}` : null;
}

export function teamSpaceRecentScope(owner: MyFilesOwner | null): string | null {
  const scope = myFilesRecentScope(owner);
  return scope && `team-space:${scope}`;
}

/** Returns a function that returns false once the current owner has changed. Call it after each wait. */
export function createOwnerCheck({ owner }: Pick<MyFilesClient, 'owner'>): () => boolean {
  const current = owner();
  return () => (current ? !current.signal.aborted : owner() === null);
}
