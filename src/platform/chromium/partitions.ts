import type { Partition } from '../platform.ts';
import type { ProtocolSession } from './protocol.ts';

/** Work on what the pages of a partition have left there. It is done through any view of theirs. */
export function createPartition(
  throughView: <Result>(work: (view: ProtocolSession) => Promise<Result>) => Promise<Result>,
): Partition {
  return Object.freeze({
    clearHttpCache: () => throughView((view) => view.send('Network.clearBrowserCache')),
    erase: () =>
      throughView(async (view) => {
        await view.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' });
        await view.send('Network.clearBrowserCache');
      }),
    cookies: (address: string) =>
      throughView(
        async (view) => (await view.send('Network.getCookies', { urls: [address] })).cookies,
      ),
    removeCookie: (address: string, name: string) =>
      throughView((view) => view.send('Network.deleteCookies', { url: address, name })),
  });
}
