import { open } from 'node:fs/promises';
import { basename } from 'node:path';
import { copyFileAtomic } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import { readFileBounded, readInto } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import type { Platform } from '../../platform/index.ts';
import type {
  CachedCopy,
  FileVersion,
  MyFilesCache,
  MyFilesFetch,
  MyFilesService,
} from '../contracts.ts';
import type { MyFilesResult } from '../records.ts';

export interface MyFilesFetchOptions {
  readonly service: Pick<MyFilesService, 'file' | 'list'>;
  readonly cache: Pick<MyFilesCache, 'ensure'>;
  /** Asks the user where to save a file with this name. Returns undefined if the user cancels. */
  readonly pickSaveLocation: (name: string) => Promise<string | undefined>;
  readonly markOrigin: Platform['markOrigin'];
  readonly space: 'my-files' | 'team-space';
  readonly log: Log;
}

/** Timeout for the listing that shows whether there is a newer version of a file to save. */
const NEWER_VERSION_MS = 1000;

/** Reads and saves files of a file space, through the cache. */
export function createMyFilesFetch(options: MyFilesFetchOptions): MyFilesFetch {
  const { service, cache, pickSaveLocation, markOrigin, space } = options;
  const log: Log = (line) => options.log(`[library] ${space} ${line}`);

  /** Returns a file from the listing. Fails if its size is unknown, because the download is checked. */
  async function find(id: string): Promise<MyFilesResult<FileVersion & { readonly name: string }>> {
    const found = await service.file(id);
    if (found.kind !== 'ok') return found;
    const { name, byteSize, sha256 } = found.value;
    return byteSize === null
      ? { kind: 'failed' }
      : { kind: 'ok', value: { id, name, byteSize, sha256 } };
  }

  /** Returns a copy. If the file was replaced since the last listing, returns the new version. */
  async function ensureLatest(file: FileVersion): Promise<CachedCopy> {
    const copy = await cache.ensure(file);
    if (copy.kind !== 'download-incomplete') return copy;
    await service.list();
    const latest = await find(file.id);
    const isNewer = latest.kind === 'ok' && latest.value.sha256 !== file.sha256;
    return isNewer ? cache.ensure(latest.value) : copy;
  }

  return Object.freeze<MyFilesFetch>({
    async download(id) {
      const found = await find(id);
      if (found.kind !== 'ok') return found;
      // The page may have listed the file hours ago, and the cached copy may be as old.
      const listed = service.list();
      const target = await pickSaveLocation(found.value.name);
      if (target === undefined) return { kind: 'cancelled' };
      await withTimeout(
        {
          milliseconds: NEWER_VERSION_MS,
          exceeded: () => new Error('The listing takes too long.'),
        },
        () => listed,
      ).catch(() => undefined);
      const latest = await find(id);
      if (latest.kind !== 'ok') return latest;
      const copy = await ensureLatest(latest.value);
      if (copy.kind !== 'ok') return copy;
      try {
        await copyFileAtomic(copy.path, target, { flush: true });
      } catch (error) {
        log(`download could not be saved (${errorClassOf(error)})`);
        return { kind: 'write-failed' };
      }
      // Other disks may not support the mark. The user's own files need none.
      if (space === 'team-space') {
        await markOrigin(target).catch((error: unknown) =>
          log(`download could not be marked (${errorClassOf(error)})`),
        );
      }
      return { kind: 'ok', name: basename(target) };
    },

    async read(id, maxBytes, mode, offset = 0) {
      const found = await find(id);
      if (found.kind !== 'ok') return found;
      const { name, byteSize } = found.value;
      if (mode === 'whole' && byteSize > maxBytes) {
        return { kind: 'too-large', size: byteSize, maxBytes };
      }
      const copy = await ensureLatest(found.value);
      if (copy.kind !== 'ok') return copy;
      const unreadable = (reason: string) => {
        log(`cached copy unreadable (${reason})`);
        return { kind: 'read-failed' } as const;
      };
      if (mode === 'head') {
        try {
          return { kind: 'ok', name, ...(await readHead(copy.path, maxBytes, offset)) };
        } catch (error) {
          return unreadable(errorClassOf(error));
        }
      }
      const content = await readFileBounded(copy.path, { maxBytes });
      switch (content.kind) {
        case 'read': {
          const { bytes } = content;
          return { kind: 'ok', name, size: bytes.length, bytes, truncated: false };
        }
        case 'too-large':
          return { ...content, maxBytes };
        case 'failed':
          return unreadable(errorClassOf(content.error));
        default:
          return unreadable(content.kind);
      }
    },
  });
}

/** Reads up to `maxBytes` bytes from the offset. */
async function readHead(path: string, maxBytes: number, offset: number) {
  await using file = await open(path);
  const { size } = await file.stat();
  const start = Math.min(offset, size);
  const bytes = Buffer.allocUnsafeSlow(Math.min(maxBytes, size - start));
  const length = await readInto(bytes, file, start);
  return { size, bytes: bytes.subarray(0, length), truncated: start + length < size };
}
