import type { ProtocolConnection, ProtocolSession } from './protocol.ts';

/** An empty page without a window. The browser has none before it has a window. */
export interface WindowlessPage {
  /** Ends with a crash, too. */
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
  // It would stay for ever, and answer nothing.
  session.on('Inspector.targetCrashed', close);
  return { session, close };
}
