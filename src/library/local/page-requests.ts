import { lstat } from 'node:fs/promises';
import { EOL } from 'node:os';
import { basename } from 'node:path';
import { describeError } from '../../common/errors.ts';
import { isUnderRoot, readFileBounded } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isRecord } from '../../common/records.ts';
import type { Platform } from '../../platform/index.ts';
import { parseReadLimit } from '../limits.ts';
import { libraryRequests } from '../page-api.ts';
import type { LibraryFailureReason, LibraryPathResult, ReadFile } from '../records.ts';
import { libraryFailureReasonOf, readFailureOf } from './failure-reason.ts';
import type { LibraryIndex } from './harness-index.ts';
import { isInFolders, libraryPathOf, libraryPathsOf, realPathOfEntry } from './paths.ts';

export interface LocalLibraryOptions {
  readonly requests: PageRequestRegistry;
  readonly platform: Pick<Platform, 'openPath' | 'revealPath' | 'trashPath' | 'clipboard'>;
  /** Looks up files that may be opened and read. */
  readonly indexedPaths: LibraryIndex;
  /** Looks up files that may be deleted. */
  readonly trashablePaths: LibraryIndex;
  /** Files in these folders are never deleted, even if the harness lists them. */
  readonly protectedRoots: readonly string[];
  readonly log: Log;
}

/** Handles page requests for local files that the agent has created. The harness lists them. */
export function registerLibraryIpcHandlers(options: LocalLibraryOptions): void {
  const { requests, platform, indexedPaths, trashablePaths, protectedRoots } = options;
  const log: Log = (line) => options.log(`[desktop] library: ${line}`);

  /** Returns undefined if the harness does not respond. */
  async function lookUp(index: LibraryIndex, paths: readonly string[]) {
    try {
      return await index(paths);
    } catch (error) {
      log(`index lookup failed: ${describeError(error)}`);
      return undefined;
    }
  }

  for (const [name, act] of [
    ['open', platform.openPath],
    ['reveal', platform.revealPath],
  ] as const) {
    requests.handle(libraryRequests[name], async ([value]): Promise<LibraryPathResult> => {
      const path = libraryPathOf(value);
      const reason = await findObstacle(path, await lookUp(indexedPaths, [path]));
      if (reason) return { path, ok: false, reason };
      const message = await act(path);
      if (message === '') return { path, ok: true };
      log(`${name} failed: ${message}`);
      return { path, ok: false, reason: 'failed', message };
    });
  }

  async function read(path: string, maxBytes: number): Promise<LibraryPathResult<ReadFile>> {
    const reason = await findObstacle(path, await lookUp(indexedPaths, [path]));
    if (reason) return { path, ok: false, reason };
    const content = await readFileBounded(path, { maxBytes });
    if (content.kind === 'read') {
      const { bytes } = content;
      return { path, ok: true, name: basename(path), size: bytes.length, bytes };
    }
    const failure = readFailureOf(content);
    if (content.kind === 'too-large') {
      return { path, ok: false, ...failure, size: content.size, maxBytes };
    }
    log(`read failed (${failure.reason}${failure.message ? `: ${failure.message}` : ''})`);
    return { path, ok: false, ...failure };
  }

  requests.handle(libraryRequests.readFile, ([value]) => {
    if (!isRecord(value)) throw new Error('A read request { path, maxBytes } is required.');
    return read(libraryPathOf(value.path), parseReadLimit(value.maxBytes));
  });

  requests.handle(libraryRequests.copyPaths, async ([value]) => {
    const paths = libraryPathsOf(value);
    try {
      await platform.clipboard.writeText(paths.join(EOL));
      return { ok: true, count: paths.length } as const;
    } catch (error) {
      const message = describeError(error);
      log(`copy paths failed: ${message}`);
      return { ok: false, reason: 'failed', ...(message && { message }) } as const;
    }
  });

  /** Checks the real path as well, because a linked folder can lead to a protected one. */
  async function isProtected(path: string): Promise<boolean> {
    if (protectedRoots.some((root) => isUnderRoot(root, path))) return true;
    try {
      return await isInFolders(await realPathOfEntry(path), protectedRoots);
    } catch {
      return true;
    }
  }

  async function trash(path: string): Promise<LibraryPathResult> {
    const message = await platform.trashPath(path);
    if (message === '') return { path, ok: true };
    const reason = libraryFailureReasonOf(message);
    log(`trash failed (${reason}): ${message}`);
    return { path, ok: false, reason, message };
  }

  requests.handle(libraryRequests.trash, async ([value]) => {
    const paths = libraryPathsOf(value);
    const allowed: string[] = [];
    for (const path of paths) if (!(await isProtected(path))) allowed.push(path);
    const trashable = await lookUp(trashablePaths, allowed);
    const results: LibraryPathResult[] = [];
    for (const path of paths) {
      const reason = await findObstacle(path, trashable);
      results.push(reason ? { path, ok: false, reason } : await trash(path));
    }
    return { results };
  });
}

async function findObstacle(
  path: string,
  listed: ReadonlySet<string> | undefined,
): Promise<LibraryFailureReason | undefined> {
  if (!listed) return 'unavailable';
  if (!listed.has(path)) return 'not-indexed';
  try {
    await lstat(path);
    return undefined;
  } catch (error) {
    return libraryFailureReasonOf(error);
  }
}
