import type { Partition } from '../platform.ts';
import type { ProtocolSession } from './protocol.ts';

/** Creates operations on the stored data of a partition. They need any view in that partition. */
export function createPartition(
  withView: <Result>(work: (view: ProtocolSession) => Promise<Result>) => Promise<Result>,
): Partition {
  return Object.freeze({
    clearHttpCache: () => withView((view) => view.send('Network.clearBrowserCache')),
    erase: () =>
      withView(async (view) => {
        await view.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' });
        await view.send('Network.clearBrowserCache');
      }),
    cookies: (address: string) =>
      withView(
        async (view) => (await view.send('Network.getCookies', { urls: [address] })).cookies,
      ),
    removeCookie: (address: string, name: string) =>
      withView((view) => view.send('Network.deleteCookies', { url: address, name })),
  });
}
