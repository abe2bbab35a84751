import { stat } from 'node:fs/promises';
import { basename, isAbsolute, resolve } from 'node:path';
import { isWithin } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { realPathOf } from './choose-files.ts';
import { badRequest } from './refusals.ts';

const MAX_UPLOAD_FILES = 20;
const MAX_PATH_LENGTH = 4096;

/** The errors of an upload, in the words of one browser. Some of them name the file. */
export interface UploadErrors {
  noWorkspace(): Error;
  unreadableWorkspace(): Error;
  invalidPath(): Error;
  outside(name: string): Error;
  missing(name: string): Error;
  notFile(name: string): Error;
}

/**
 * Returns the real paths of the files that the agent wants to upload. Rejects if any of them is not
 * a file in the workspace folder, also if it is a link that leads out of there.
 */
export async function workspaceUploadFiles(
  workspace: unknown,
  paths: unknown,
  errors: UploadErrors,
): Promise<readonly string[]> {
  if (!isText(workspace) || workspace.length > MAX_PATH_LENGTH || !isAbsolute(workspace)) {
    throw errors.noWorkspace();
  }
  if (!Array.isArray(paths) || paths.length === 0 || paths.length > MAX_UPLOAD_FILES) {
    throw badRequest(`paths must list 1 to ${MAX_UPLOAD_FILES} files`);
  }
  const root = await realPathOf(workspace);
  if (root === undefined || !(await isKind(root, 'isDirectory'))) {
    throw errors.unreadableWorkspace();
  }
  const files: string[] = [];
  for (const path of paths) {
    if (!isText(path) || path === '' || path.length > MAX_PATH_LENGTH) throw errors.invalidPath();
    const name = basename(path);
    const requestedPath = resolve(workspace, path);
    const real = await realPathOf(requestedPath);
    // The agent must not learn which files exist elsewhere, so a missing file is judged by its
    // path.
    const isInside =
      real === undefined ? isWithin(resolve(workspace), requestedPath) : isWithin(root, real);
    if (!isInside || real === root) throw errors.outside(name);
    if (real === undefined) throw errors.missing(name);
    if (!(await isKind(real, 'isFile'))) throw errors.notFile(name);
    files.push(real);
  }
  return files;
}

async function isKind(path: string, kind: 'isFile' | 'isDirectory'): Promise<boolean> {
  return stat(path).then(
    (found) => found[kind](),
    () => false,
  );
}
