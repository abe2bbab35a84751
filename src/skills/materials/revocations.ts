import { mkdir, open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { flushFolder } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import { removeTree, unlessMissing } from '../../common/files.ts';
import { isSha256, sha256Of } from '../../common/sha256.ts';

/**
 * What an owner may no longer read, as empty files that are each named after one thing. They are on the
 * disk before a copy is removed: whoever finds a copy beside its marker knows that it has to go.
 */
export type Revocations = ReadonlySet<string>;

/** The space lets this owner read nothing. */
export const ACCESS_DENIED = materialRevocationKey('access-denied');

/** Of a cloud file's id, or of "copy:" with an item's key. */
export function materialRevocationKey(value: string): string {
  return sha256Of(value);
}

const directoryOf = (ownerDirectory: string) => join(ownerDirectory, 'revoked');

/** Rejects when something else lies among them: then nobody knows what is revoked. */
export async function readRevocations(ownerDirectory: string): Promise<Revocations> {
  const names = (await unlessMissing(readdir(directoryOf(ownerDirectory)))) ?? [];
  if (!names.every(isSha256)) throw new Error('Invalid material revocation markers');
  return new Set(names);
}

/** These and no others. */
export async function writeRevocations(
  ownerDirectory: string,
  markers: Revocations,
): Promise<void> {
  if (![...markers].every(isSha256)) throw new Error('Invalid material revocation key');
  const directory = directoryOf(ownerDirectory);
  await mkdir(directory, { recursive: true });
  const present = await readRevocations(ownerDirectory);
  for (const marker of markers.difference(present)) await mark(join(directory, marker));
  await flushFolder(directory);
  for (const marker of present.difference(markers)) await removeTree(join(directory, marker));
}

async function mark(path: string): Promise<void> {
  try {
    await using file = await open(path, 'wx', 0o600);
    await file.sync();
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}
