import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { copyFileAtomic, renameWithRetry } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import type { Unsubscribe } from '../../common/signal.ts';
import type { Download } from '../platform.ts';
import type { ProtocolSession } from './protocol.ts';

type Filter = (frameId: string, address: string) => boolean;

/** Files that pages download. Downloads without a listener are canceled. */
export interface Downloads {
  /**
   * Calls the listener for downloads that pass the filter, by the frame that starts them and their
   * address.
   */
  subscribe(filter: Filter, listener: (download: Download) => void): Unsubscribe;
}

/** Lets the browser save downloads in the folder, each under a generated name. */
export function followDownloads(browser: ProtocolSession, folder: string): Downloads {
  const listeners = new Map<Filter, (download: Download) => void>();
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
    const listener = [...listeners].find(([filter]) => filter(frameId, url))?.[1];
    if (!listener) {
      cancel();
      return;
    }
    listener({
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
    subscribe(filter, listener) {
      listeners.set(filter, listener);
      return () => void listeners.delete(filter);
    },
  };
}

/** Moves a file, also to another disk. The target never holds a part of it. */
async function move(from: string, to: string): Promise<void> {
  try {
    await renameWithRetry(from, to);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    try {
      await copyFileAtomic(from, to, { flush: true });
    } finally {
      await rm(from, { force: true });
    }
  }
}
