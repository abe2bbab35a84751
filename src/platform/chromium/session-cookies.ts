import type { Protocol } from 'devtools-protocol';
import type { Unsubscribe } from '../../common/signal.ts';
import type { ProtocolSession } from './protocol.ts';

/**
 * Restores the page's session cookies after a crash of the browser's network process, which keeps
 * them only in memory. The page survives such a crash, and must stay signed in with its server.
 */
export function restoreSessionCookies({
  session,
  address,
  onLoaded,
  onNetworkLost,
}: {
  readonly session: ProtocolSession;
  /** Returns the page's address, or "" if there is none. */
  readonly address: () => string;
  readonly onLoaded: (listener: () => void) => Unsubscribe;
  readonly onNetworkLost: (listener: () => void) => Unsubscribe;
}): void {
  let url = '';
  let cookies: readonly Protocol.Network.Cookie[] = [];
  onLoaded(async () => {
    const loaded = address();
    const result = await session.send('Network.getCookies', { urls: [loaded] }).catch(() => null);
    if (!result || loaded !== address()) return;
    url = loaded;
    cookies = result.cookies.filter((cookie) => cookie.session);
  });
  const restore = () => {
    if (cookies.length === 0) return;
    session.tell('Network.setCookies', {
      cookies: cookies.map(({ name, value, path, secure, httpOnly, sameSite }) => ({
        url,
        name,
        value,
        path,
        secure,
        httpOnly,
        ...(sameSite && { sameSite }),
      })),
    });
  };
  void session.ended.then(onNetworkLost(restore));
}
