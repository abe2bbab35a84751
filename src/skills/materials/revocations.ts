import { mkdir, open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { flushFolder } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import { removeTree, unlessMissing } from '../../common/files.ts';
import { isSha256, sha256Of } from '../../common/sha256.ts';

/**
 * Markers for files that an owner may no longer read. Each is an empty file with a hash as its
 * name. The marker is written before the copy is deleted, so that an interrupted deletion can be
 * repeated.
 */
export type Revocations = ReadonlySet<string>;

/** Marks that the owner may no longer read any file of the file space. */
export const ACCESS_DENIED = materialRevocationKey('access-denied');

/** Returns the marker for the id of a cloud file, or for a text from `copyMarker`. */
export function materialRevocationKey(value: string): string {
  return sha256Of(value);
}

const directoryOf = (ownerDirectory: string) => join(ownerDirectory, 'revoked');

/** Rejects if the folder contains other files, because markers may be damaged. */
export async function readRevocations(ownerDirectory: string): Promise<Revocations> {
  const names = (await unlessMissing(readdir(directoryOf(ownerDirectory)))) ?? [];
  if (!names.every(isSha256)) throw new Error('Invalid material revocation markers');
  return new Set(names);
}

/** Replaces all markers. */
export async function writeRevocations(
  ownerDirectory: string,
  markers: Revocations,
): Promise<void> {
  if (![...markers].every(isSha256)) throw new Error('Invalid material revocation key');
  const directory = directoryOf(ownerDirectory);
  await mkdir(directory, { recursive: true });
  const present = await readRevocations(ownerDirectory);
  for (const marker of markers.difference(present)) await createMarker(join(directory, marker));
  await flushFolder(directory);
  for (const marker of present.difference(markers)) await removeTree(join(directory, marker));
}

async function createMarker(path: string): Promise<void> {
  try {
    await using file = await open(path, 'wx', 0o600);
    await file.sync();
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}
