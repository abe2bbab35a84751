import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, posix, relative, sep, win32 } from 'node:path';
import { describeError } from '../../common/errors.ts';
import { normalizedBaseName } from '../../common/file-names.ts';
import { isWithin } from '../../common/files.ts';
import { mimeTypeOf } from '../../common/mime-types.ts';
import type { LocalAttachmentFile } from '../attachments/attachments.ts';
import type { SessionFile } from '../records.ts';
import { MAX_SHARE_PATH_LENGTH, referencedPathCandidates } from './reply-paths.ts';
import type { SessionCwd } from './session-folder.ts';

/** Finds files of an agent's session, so that a page can send them to a channel. */
export interface SessionFiles {
  /** Returns the existing files that an agent's reply mentions. */
  referencedFiles(sessionId: string, replyText: string): Promise<readonly SessionFile[]>;
  /** Finds a file by the relative path that `referencedFiles` returned. */
  resolve(sessionId: string, path: string): Promise<LocalAttachmentFile | undefined>;
}

const DEFAULT_MAX_FILES = 20;

export function createSessionFiles(cwdOf: SessionCwd): SessionFiles {
  async function folderOf(sessionId: string): Promise<string | undefined> {
    try {
      const cwd = await cwdOf(sessionId);
      if (cwd === undefined) return undefined;
      const folder = await realpath(cwd);
      return (await stat(folder)).isDirectory() ? folder : undefined;
    } catch (error) {
      const message = "[cloud-space] could not look up the session's working directory";
      console.warn(message, describeError(error));
      return undefined;
    }
  }

  return Object.freeze<SessionFiles>({
    async referencedFiles(sessionId, replyText) {
      const candidates = referencedPathCandidates(replyText);
      const folder = candidates.length > 0 ? await folderOf(sessionId) : undefined;
      if (folder === undefined) return [];
      const found = new Map<string, SessionFile>();
      for (const candidate of candidates) {
        if (found.size >= DEFAULT_MAX_FILES) break;
        const file = (await fileIn(folder, candidate)) ?? (await decodedFileIn(folder, candidate));
        if (!file) continue;
        const path = relative(folder, file.path).split(sep).join('/');
        found.set(file.path, { ...describe(file.path), path, size: file.size });
      }
      return [...found.values()];
    },

    async resolve(sessionId, path) {
      if (isAbsoluteAnywhere(path)) return undefined;
      const folder = await folderOf(sessionId);
      const file = folder === undefined ? undefined : await fileIn(folder, path);
      return file && { ...describe(file.path), path: file.path };
    },
  });
}

function describe(path: string) {
  const fileName = normalizedBaseName(path);
  return { fileName, mimeType: mimeTypeOf(fileName) };
}

const isAbsoluteAnywhere = (path: string) => posix.isAbsolute(path) || win32.isAbsolute(path);

/** Finds the file of a Markdown link with an encoded path, such as "docs/my%20plan.md". */
async function decodedFileIn(folder: string, candidate: string) {
  try {
    const path = decodeURIComponent(candidate);
    return path === candidate ? undefined : await fileIn(folder, path);
  } catch {
    // The path contains a plain percent sign.
    return undefined;
  }
}

/** Returns undefined if the file is missing or outside the folder. Links are resolved first. */
async function fileIn(
  folder: string,
  candidate: string,
): Promise<{ readonly path: string; readonly size: number } | undefined> {
  if (candidate.length > MAX_SHARE_PATH_LENGTH) return undefined;
  try {
    const path = await realpath(isAbsolute(candidate) ? candidate : join(folder, candidate));
    const stats = await stat(path);
    return stats.isFile() && isWithin(folder, path) ? { path, size: stats.size } : undefined;
  } catch {
    return undefined;
  }
}
