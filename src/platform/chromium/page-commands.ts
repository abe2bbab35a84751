import { setTimeout as sleep } from 'node:timers/promises';
import type { EditAction, Page } from '../platform.ts';
import { evaluateInPage } from './evaluate.ts';
import type { PageDialogs } from './page-dialogs.ts';
import type { ProtocolConnection } from './protocol.ts';
import type { View } from './view.ts';

/** Timeout for a page that may hang. */
const RESPONSE_TIMEOUT_MS = 10_000;

/**
 * Waits until the page has the focus, and has passed it on to a focused frame. Gives up after a
 * while, because a window behind another one never gets the focus.
 */
const UNTIL_FOCUSED = `(async () => {
  let turn = 0;
  do await new Promise((resolve) => setTimeout(resolve, 50));
  while (!document.hasFocus() && (turn += 1) < 60);
})()`;

type PageCommands = Pick<Page, 'edit' | 'toggleDevTools' | 'evaluate'>;

/** Creates the commands that menus and the app run in a page. */
export function createPageCommands(
  { browser }: ProtocolConnection,
  opening: Promise<View>,
  { during }: Pick<PageDialogs, 'during'>,
): PageCommands {
  let devTools: string | undefined;

  /** Returns false if there are none, or if the user has already closed them. */
  async function closeDevTools(): Promise<boolean> {
    if (devTools === undefined) return false;
    const closing = browser.send('Target.closeTarget', { targetId: devTools });
    devTools = undefined;
    return closing.then(
      () => true,
      () => false,
    );
  }

  return {
    async edit(action: EditAction) {
      const { call, session } = await opening;
      await during(async () => {
        await call('focus');
        // A key goes to the focused page, and the focus needs a moment to return from a menu.
        await evaluateInPage(session, UNTIL_FOCUSED);
        // A key press is the only way to run an editing command. The page sees a key without a
        // name.
        const key = { commands: [action] };
        await session.send('Input.dispatchKeyEvent', { ...key, type: 'rawKeyDown' });
        await session.send('Input.dispatchKeyEvent', { type: 'keyUp' });
      });
    },
    async toggleDevTools() {
      const { frameId: targetId } = await opening;
      if (await closeDevTools()) return;
      devTools = (await browser.send('Target.openDevTools', { targetId })).targetId;
    },
    async evaluate(script: string) {
      const { session } = await opening;
      const limit = sleep(RESPONSE_TIMEOUT_MS, undefined, { ref: false }).then(() => {
        throw new Error('The page does not answer.');
      });
      return Promise.race([during(() => evaluateInPage<unknown>(session, script)), limit]);
    },
  };
}
