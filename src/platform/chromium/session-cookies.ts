import type { Protocol } from 'devtools-protocol';
import type { Unsubscribe } from '../../common/signal.ts';
import type { ProtocolSession } from './protocol.ts';

/**
 * Cookies of a session are in the memory of the browser's network process alone. When that crashes, the
 * page goes on, and has to stay signed in with its server.
 */
export function keepSessionCookies({
  session,
  address,
  onLoaded,
  onNetworkLost,
}: {
  readonly session: ProtocolSession;
  /** Of the page; empty for none. */
  readonly address: () => string;
  readonly onLoaded: (listener: () => void) => Unsubscribe;
  readonly onNetworkLost: (listener: () => void) => Unsubscribe;
}): void {
  let url = '';
  let kept: readonly Protocol.Network.Cookie[] = [];
  onLoaded(async () => {
    const loaded = address();
    const answer = await session.send('Network.getCookies', { urls: [loaded] }).catch(() => null);
    if (!answer || loaded !== address()) return;
    url = loaded;
    kept = answer.cookies.filter((cookie) => cookie.session);
  });
  const restore = () => {
    if (kept.length === 0) return;
    session.tell('Network.setCookies', {
      cookies: kept.map(({ name, value, path, secure, httpOnly, sameSite }) => ({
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
