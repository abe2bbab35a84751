import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { copyFileAtomic, renameWithRetry } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import type { Unsubscribe } from '../../common/signal.ts';
import type { Download } from '../platform.ts';
import type { ProtocolSession } from './protocol.ts';

type Wants = (frameId: string, address: string) => boolean;

/** What pages load as files. Only what somebody takes is kept. */
export interface Downloads {
  /** Those that a page wants, by the frame in which they begin and by their address. */
  take(wants: Wants, listener: (download: Download) => void): Unsubscribe;
}

/** The browser loads each file into the folder, under a name of its own. */
export function followDownloads(browser: ProtocolSession, folder: string): Downloads {
  const takers = new Map<Wants, (download: Download) => void>();
  const loading = new Map<string, PromiseWithResolvers<void>>();

  const emptied = rm(folder, { recursive: true, force: true })
    .then(() => mkdir(folder, { recursive: true }))
    .catch(() => {});
  browser.tell('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  });

  browser.on('Browser.downloadWillBegin', ({ frameId, url, guid, suggestedFilename }) => {
    const file = join(folder, guid);
    const loaded = Promise.withResolvers<void>();
    loading.set(guid, loaded);
    loaded.promise.catch(() => {});
    const cancel = () => {
      browser.tell('Browser.cancelDownload', { guid });
      void loaded.promise.catch(() => {}).then(() => rm(file, { force: true }).catch(() => {}));
    };
    const taker = [...takers].find(([wants]) => wants(frameId, url))?.[1];
    if (!taker) {
      cancel();
      return;
    }
    taker({
      suggestedName: suggestedFilename,
      cancel,
      async save(path) {
        await emptied;
        await loaded.promise;
        await move(file, path);
      },
    });
  });
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state === 'inProgress') return;
    if (state === 'completed') loading.get(guid)?.resolve();
    else loading.get(guid)?.reject(new Error('The download was broken off.'));
    loading.delete(guid);
  });
  void browser.ended.then(() => {
    for (const { reject } of loading.values()) reject(new Error('The browser is gone.'));
  });

  return {
    take(wants, listener) {
      takers.set(wants, listener);
      return () => void takers.delete(wants);
    },
  };
}

/** Puts the whole file in its place, also on another disk. */
async function move(from: string, to: string): Promise<void> {
  try {
    await renameWithRetry(from, to);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    try {
      await copyFileAtomic(from, to);
    } finally {
      await rm(from, { force: true });
    }
  }
}
