import { evaluateInPage } from './evaluate.ts';
import { VIEW_ADDRESS } from './outer-server.ts';
import { OWN_PAGE_ORIGIN } from './own-pages.ts';
import type { ProtocolConnection, ProtocolSession } from './protocol.ts';
import { openWindowlessPage } from './windowless-page.ts';

const PERMISSIONS = ['clipboard-write', 'notifications'];

/**
 * Creates a page without a window for functions that only pages have. The page opens on first use.
 */
export function createServicePage(connection: ProtocolConnection) {
  const { browser } = connection;
  let opening: Promise<ProtocolSession> | undefined;

  async function open(): Promise<ProtocolSession> {
    for (const name of PERMISSIONS) {
      const question = {
        permission: { name },
        setting: 'granted',
        origin: OWN_PAGE_ORIGIN,
      } as const;
      await browser.send('Browser.setPermission', question);
    }
    const { session } = await openWindowlessPage(connection, `${VIEW_ADDRESS}service`);
    // Only a focused page may use the clipboard.
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    void session.ended.then(forget);
    return session;
  }
  function forget(): void {
    opening = undefined;
  }

  return {
    /** Resolves with the value of the expression, or rejects if it throws. */
    async run(expression: string): Promise<unknown> {
      opening ??= open();
      opening.catch(forget);
      return evaluateInPage(await opening, expression);
    },
  };
}
