import { randomBytes } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { parseWebAddress, withServerRedirects } from '../../account/index.ts';
import { renameWithRetry } from '../../common/atomic-files.ts';
import { createBackgroundWork } from '../../common/background-work.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { NetworkFetch } from '../../platform/index.ts';
import type { CachedCopy, FileVersion, MyFilesCache, MyFilesClient } from '../contracts.ts';
import type { MyFilesResult } from '../records.ts';
import { createOwnerCheck, ownerFolder } from '../spaces/owner.ts';
import { cacheName, evict, PART, removeCopies, removePartialDownloads } from './cache-folder.ts';
import { createCopyCheck } from './copy-check.ts';
import { receive } from './receive-file.ts';

export interface MyFilesCacheOptions {
  readonly client: Pick<MyFilesClient, 'owner' | 'call'>;
  readonly request: NetworkFetch;
  readonly appOrigin: string;
  /** No other component writes to this folder. */
  readonly directory: string;
  readonly space: 'my-files' | 'team-space';
  readonly log: Log;
}

/** Timeout for running writes when the user changes. A hanging disk must not block the next user. */
const LAST_WRITE_TIMEOUT_MS = 10_000;

/** Running downloads of one owner. */
interface OwnerDownloads {
  readonly end: AbortController;
  /** Running requests by the path of the copy, so that each file is downloaded only once. */
  readonly copies: Map<string, Promise<CachedCopy>>;
}

/** The caller that requested a copy. */
interface Requester {
  readonly signal: AbortSignal;
  /** Returns false once the user has changed. */
  isCurrent(): boolean;
}

/** Downloads files of a file space, and caches those that were used last. */
export function createMyFilesCache(options: MyFilesCacheOptions): MyFilesCache {
  const { client, appOrigin, directory, space } = options;
  const request = withServerRedirects(options.request, appOrigin);
  const log: Log = (line) => options.log(`[library] ${space} ${line}`);
  const check = createCopyCheck();
  const partsRemoved = removePartialDownloads(directory);
  /** Bytes that can be added before `evict` must run again. */
  let freeBytes = 0;
  const writing = createBackgroundWork();
  let current: OwnerDownloads = { end: new AbortController(), copies: new Map() };

  async function findOrDownload(
    file: FileVersion,
    path: string,
    requester: Requester,
  ): Promise<CachedCopy> {
    const copy = { kind: 'ok', path, size: file.byteSize } as const;
    if (await check.isWhole(path, file)) return { ...copy, hit: true };
    const address = await addressOf(file.id);
    await partsRemoved;
    if (!requester.isCurrent()) return { kind: 'signed-out' };
    if (address.kind !== 'ok') return address;
    const kind = await writing.track(download(file, path, address.value, requester));
    return kind === 'ok' ? { ...copy, hit: false } : { kind };
  }

  async function addressOf(id: string): Promise<MyFilesResult<string>> {
    const response = await client.call('GET', [id, 'download']);
    if (response.kind !== 'ok') return { kind: response.kind };
    const { url } = response.value.body;
    const address = parseWebAddress(url, appOrigin);
    return address ? { kind: 'ok', value: address.href } : { kind: 'failed' };
  }

  /**
   * Downloads to a temporary file, which is renamed if it is complete and the user is still the same.
   * Never rejects.
   */
  async function download(file: FileVersion, path: string, address: string, requester: Requester) {
    const part = `${path}.${randomBytes(6).toString('hex')}${PART}`;
    try {
      const { signal } = requester;
      const result = await receive({ request, address, file, path: part, signal, log });
      if (!requester.isCurrent()) return 'signed-out';
      if (result !== 'ok') return result;
      await renameWithRetry(part, path);
      await check.accept(path);
      freeBytes -= file.byteSize;
      if (freeBytes < 0) freeBytes = await evict(directory, path, log);
      return 'ok';
    } catch (error) {
      log(`download failed (${errorClassOf(error)})`);
      return 'write-failed';
    } finally {
      await rm(part, { force: true }).catch(() => undefined);
    }
  }

  return Object.freeze<MyFilesCache>({
    async ensure(file) {
      const owner = client.owner();
      if (!owner) return { kind: 'signed-out' };
      const { end, copies } = current;
      const path = join(directory, ownerFolder(owner, space), cacheName(file));
      const isOwner = createOwnerCheck(client);
      const requester = { signal: end.signal, isCurrent: () => !end.signal.aborted && isOwner() };
      const copy =
        copies.get(path) ??
        findOrDownload(file, path, requester).finally(() => copies.delete(path));
      copies.set(path, copy);
      return copy;
    },
    async discard() {
      const { end } = current;
      current = { end: new AbortController(), copies: new Map() };
      end.abort();
      await writing.settled(LAST_WRITE_TIMEOUT_MS);
    },
    async forget(ids) {
      const owner = client.owner();
      if (owner) await removeCopies(join(directory, ownerFolder(owner, space)), ids, log);
    },
  });
}
