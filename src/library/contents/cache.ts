import { randomBytes } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { parseWebAddress } from '../../account/index.ts';
import { renameWithRetry } from '../../common/atomic-files.ts';
import { createBackgroundWork } from '../../common/background-work.ts';
import { discardBody } from '../../common/discard-body.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { NetworkFetch } from '../../platform/index.ts';
import type { CachedCopy, FileVersion, MyFilesCache, MyFilesClient } from '../contracts.ts';
import type { MyFilesAnswer } from '../records.ts';
import { createOwnerCheck, ownerFolder } from '../spaces/owner.ts';
import { cacheName, evict, PART, removeCopies, removePartialDownloads } from './cache-folder.ts';
import { createCopyCheck } from './copy-check.ts';
import { receive } from './receive.ts';

export interface MyFilesCacheOptions {
  readonly client: Pick<MyFilesClient, 'owner' | 'call'>;
  readonly fetch: NetworkFetch;
  readonly appOrigin: string;
  /** For it alone. */
  readonly directory: string;
  readonly space: 'my-files' | 'team-space';
  readonly log: Log;
}

/** How long a disk that hangs keeps the next person waiting. */
const LAST_WRITE_MS = 10_000;

/** The downloads of one owner, until they are ended. */
interface Stay {
  readonly end: AbortController;
  /** By the place of the copy: one download serves all who ask meanwhile. */
  readonly copies: Map<string, Promise<CachedCopy>>;
}

/** Who waits for a copy. */
interface Asker {
  readonly signal: AbortSignal;
  /** Whether the files are still those of whoever asked. */
  isSame(): boolean;
}

const MAX_REDIRECTS = 5;

/** Returns a `fetch` for files that follows redirects only to addresses that the app server may use. */
function withCheckedRedirects(fetch: NetworkFetch, appOrigin: string): NetworkFetch {
  return async (url, options) => {
    let address = url;
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      const response = await fetch(address, { ...options, redirect: 'manual' });
      const location = response.headers.get('location');
      if (response.status < 300 || response.status > 399 || location === null) return response;
      discardBody(response);
      const target = parseWebAddress(URL.parse(location, address)?.href, appOrigin);
      if (!target) throw new Error('The storage redirects to an address that is not allowed.');
      address = target.href;
    }
    throw new Error('The storage redirects without end.');
  };
}

/** Brings the contents of a space's files to this computer, and keeps those that were used last. */
export function createMyFilesCache(options: MyFilesCacheOptions): MyFilesCache {
  const { client, appOrigin, directory, space } = options;
  const fetch = withCheckedRedirects(options.fetch, appOrigin);
  const log: Log = (line) => options.log(`[library] ${space} ${line}`);
  const check = createCopyCheck();
  const partsRemoved = removePartialDownloads(directory);
  /** So much surely fits before somebody has to look at all copies again. */
  let room = 0;
  const writing = createBackgroundWork();
  let stay: Stay = { end: new AbortController(), copies: new Map() };

  async function provide(file: FileVersion, path: string, asker: Asker): Promise<CachedCopy> {
    const copy = { kind: 'ok', path, size: file.byteSize } as const;
    if (await check.isWhole(path, file)) return { ...copy, hit: true };
    const address = await addressOf(file.id);
    await partsRemoved;
    if (!asker.isSame()) return { kind: 'signed-out' };
    if (address.kind !== 'ok') return address;
    const kind = await writing.track(bring(file, path, address.value, asker));
    return kind === 'ok' ? { ...copy, hit: false } : { kind };
  }

  async function addressOf(id: string): Promise<MyFilesAnswer<string>> {
    const answer = await client.call('GET', [id, 'download']);
    if (answer.kind !== 'ok') return { kind: answer.kind };
    const { url } = answer.value.body;
    const address = parseWebAddress(url, appOrigin);
    return address ? { kind: 'ok', value: address.href } : { kind: 'failed' };
  }

  /** A copy gets its name only when it is whole, and still theirs; nothing else stays. Never fails. */
  async function bring(file: FileVersion, path: string, address: string, asker: Asker) {
    const part = `${path}.${randomBytes(6).toString('hex')}${PART}`;
    try {
      const { signal } = asker;
      const result = await receive({ fetch, address, file, path: part, signal, log });
      if (!asker.isSame()) return 'signed-out';
      if (result !== 'ok') return result;
      await renameWithRetry(part, path);
      await check.accept(path);
      room -= file.byteSize;
      if (room < 0) room = await evict(directory, path, log);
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
      const { end, copies } = stay;
      const path = join(directory, ownerFolder(owner, space), cacheName(file));
      const isOwner = createOwnerCheck(client);
      const asker = { signal: end.signal, isSame: () => !end.signal.aborted && isOwner() };
      const copy =
        copies.get(path) ?? provide(file, path, asker).finally(() => copies.delete(path));
      copies.set(path, copy);
      return copy;
    },
    async discard() {
      const { end } = stay;
      stay = { end: new AbortController(), copies: new Map() };
      end.abort();
      await writing.settled(LAST_WRITE_MS);
    },
    async forget(ids) {
      const owner = client.owner();
      if (owner) await removeCopies(join(directory, ownerFolder(owner, space)), ids, log);
    },
  });
}
