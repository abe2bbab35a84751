import { mkdir, mkdtemp, realpath, stat, writeFile } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import { MY_FILES_COPY_PREFIX } from '../../common/agent-copies.ts';
import { truncateFileName } from '../../common/file-names.ts';
import { readFileBounded, removeTree } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { sha256OfBytes } from '../../common/sha256.ts';
import { DEFAULT_MAX_FILE_BYTES } from '../limits.ts';
import { isInFolders } from '../local/paths.ts';
import { fileStage, MyFilesFileError, readFailure } from './file-error.ts';
import { absoluteFilePath, localFileName } from './names.ts';
import { type AgentContext, createTokenStore } from './token-store.ts';
import { replaceUnchanged } from './write-back.ts';

/** Content of a local file at the time when it was read. */
export interface LocalFile {
  /** Real path of the file. */
  readonly path: string;
  readonly bytes: Uint8Array;
  readonly sha256: string;
}

/** Paths of an unchanged copy, and of one that the agent can edit. */
export interface WorkingCopyPaths {
  readonly originalPath?: string;
  readonly workingPath: string;
}

/** Context of one request of the agent that uses its workspace. */
export interface AgentRequest extends AgentContext {
  readonly signal: AbortSignal;
  /** Throws once the user has changed or the agent stopped waiting. */
  checkCurrent(): void;
}

/** A local file of which the agent edits a copy. */
interface LocalSource extends AgentContext, Pick<LocalFile, 'path' | 'sha256'> {}

export type MyFilesWorkspace = ReturnType<typeof createMyFilesWorkspace>;

/** Creates the operations on local files that the agent's actions use. They throw `MyFilesFileError`. */
export function createMyFilesWorkspace(roots: {
  /** The agent cannot read files in these folders. */
  readonly readOnlyRoots: readonly string[];
  /** The agent cannot change files in these folders. */
  readonly protectedWriteRoots: readonly string[];
}) {
  const { readOnlyRoots, protectedWriteRoots } = roots;
  const sources = createTokenStore<LocalSource>();

  function checkedWorkspace(value: unknown): Promise<string> {
    return fileStage('workspace', async () => {
      if (!isText(value) || !isAbsolute(value) || value.includes('\0')) {
        throw new MyFilesFileError('no-workspace');
      }
      const workspace = await realpath(value);
      if (!(await stat(workspace)).isDirectory()) throw new MyFilesFileError('no-workspace');
      await rejectRoots(workspace, [...readOnlyRoots, ...protectedWriteRoots]);
      return workspace;
    });
  }

  /** Reads a whole file. Throws if it changes while it is read. */
  function read(
    value: unknown,
    { workspace, signal }: Pick<AgentRequest, 'workspace' | 'signal'>,
    maxBytes = DEFAULT_MAX_FILE_BYTES,
  ): Promise<LocalFile> {
    const work = async () => {
      signal.throwIfAborted();
      const named = absoluteFilePath(value, workspace);
      const path = await realpath(named);
      await rejectRoots(path, readOnlyRoots);
      const state = await stateOf(path);
      const limit = Math.min(maxBytes, DEFAULT_MAX_FILE_BYTES);
      const content = await readFileBounded(path, { maxBytes: limit, signal });
      signal.throwIfAborted();
      if (content.kind !== 'read') throw readFailure(content);
      const isSame = (await stateOf(path)) === state && (await realpath(named)) === path;
      if (!isSame) throw new MyFilesFileError('local-conflict');
      const { bytes } = content;
      return { path, bytes, sha256: await sha256OfBytes(bytes) };
    };
    return fileStage('read-file', work, 'read-failed');
  }

  /** Writes copies of a file to a new folder in the workspace. Only the user can read them. */
  function preserve(
    name: unknown,
    { working, original }: { readonly working: Uint8Array; readonly original?: Uint8Array },
    { workspace, signal }: Pick<AgentRequest, 'workspace' | 'signal'>,
  ): Promise<WorkingCopyPaths> {
    return fileStage('preserve-copies', async () => {
      // The agent repeats the name in later requests, and would write it in this Unicode form.
      const fileName = truncateFileName(localFileName(name).normalize());
      signal.throwIfAborted();
      const folder = await mkdtemp(join(workspace, MY_FILES_COPY_PREFIX));
      const write = async (place: 'original' | 'edited', bytes: Uint8Array) => {
        const path = join(folder, place, fileName);
        await mkdir(join(folder, place));
        await writeFile(path, bytes, { flag: 'wx', mode: 0o600, signal });
        return path;
      };
      try {
        return {
          ...(original && { originalPath: await write('original', original) }),
          workingPath: await write('edited', working),
        };
      } catch (error) {
        // An incomplete copy could be taken for the whole file, and would fill up the disk.
        await removeTree(folder).catch(() => undefined);
        throw error;
      }
    });
  }

  return Object.freeze({
    checkedWorkspace,
    read,
    preserve,

    /** Copies a local file for editing. `writeLocal` replaces the file with the result. */
    async prepare(value: unknown, request: AgentRequest) {
      const { path, bytes, sha256 } = await read(value, request);
      const copies = await preserve(basename(path), { working: bytes, original: bytes }, request);
      const { scope, workspace } = request;
      const localToken = sources.add({ scope, workspace, path, sha256 });
      const localOriginalChanged = false;
      return { ...copies, sourcePath: path, sha256, localToken, localOriginalChanged } as const;
    },

    /** Replaces a local file with the edited copy, if neither has changed since. */
    async writeLocal(
      localToken: unknown,
      result: Pick<LocalFile, 'path' | 'sha256'>,
      request: AgentRequest,
    ) {
      const source = sources.find(localToken, request);
      if (!source) throw new MyFilesFileError('invalid-local-token');
      await rejectRoots(source.path, protectedWriteRoots);
      const { bytes, sha256 } = await read(result.path, request);
      if (sha256 !== result.sha256) throw new MyFilesFileError('local-conflict');
      const { path } = source;
      await replaceUnchanged(source, { bytes, sha256 }, request, (file) => read(file, request));
      sources.remove(localToken);
      return { path, sha256, localOriginalChanged: true } as const;
    },
  });
}

/** Returns a text that differs after each change of the file. */
async function stateOf(path: string): Promise<string> {
  const stats = await stat(path, { bigint: true });
  if (!stats.isFile()) throw new MyFilesFileError('not-a-file');
  const { dev, ino, size, mtimeNs, ctimeNs } = stats;
  return [dev, ino, size, mtimeNs, ctimeNs].join();
}

async function rejectRoots(target: string, roots: readonly string[]): Promise<void> {
  if (await isInFolders(target, roots)) throw new MyFilesFileError('protected-path');
}
