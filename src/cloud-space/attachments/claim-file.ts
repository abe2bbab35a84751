import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../common/errors.ts';
import { splitName } from '../../common/file-names.ts';

const MAX_NAME_ATTEMPTS = 1000;

export interface ClaimedFile {
  readonly file: FileHandle;
  readonly path: string;
  readonly fileName: string;
}

/** Creates a new file. If the name is taken, appends a number, as in "plan (1).pdf". */
export async function claimFile(folder: string, fileName: string): Promise<ClaimedFile> {
  const { stem, extension } = splitName(fileName);
  for (let attempt = 0; attempt < MAX_NAME_ATTEMPTS; attempt += 1) {
    const name = attempt === 0 ? fileName : `${stem} (${attempt})${extension}`;
    const path = join(folder, name);
    try {
      return { file: await open(path, 'wx', 0o600), path, fileName: name };
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
  throw new Error('Every numbered name is already in use.');
}
