import type { ProtocolConnection, ProtocolSession } from './protocol.ts';

/** An empty page without a window. The browser has none before it has a window. */
export interface UnseenPage {
  /** Ends with a crash, too. */
  readonly session: ProtocolSession;
  close(): void;
}

export async function openUnseenPage(
  connection: ProtocolConnection,
  url: string,
): Promise<UnseenPage> {
  const { browser } = connection;
  const { targetId } = await browser.send('Target.createTarget', { url, hidden: true });
  const close = () => browser.tell('Target.closeTarget', { targetId });
  const session = await connection.attach(targetId);
  // It would stay for ever, and answer nothing.
  session.on('Inspector.targetCrashed', close);
  return { session, close };
}
