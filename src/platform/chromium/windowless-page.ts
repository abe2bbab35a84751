import type { ProtocolConnection, ProtocolSession } from './protocol.ts';

/** A page without a window. The browser can only open one while it has a window. */
export interface WindowlessPage {
  /** Also ends when the page crashes. */
  readonly session: ProtocolSession;
  close(): void;
}

export async function openWindowlessPage(
  connection: ProtocolConnection,
  url: string,
): Promise<WindowlessPage> {
  const { browser } = connection;
  const { targetId } = await browser.send('Target.createTarget', { url, hidden: true });
  const close = () => browser.tell('Target.closeTarget', { targetId });
  const session = await connection.attach(targetId);
  // A crashed page would stay open and never respond.
  session.on('Inspector.targetCrashed', close);
  return { session, close };
}
