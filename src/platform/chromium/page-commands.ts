import { setTimeout as sleep } from 'node:timers/promises';
import type { EditAction, Page } from '../platform.ts';
import { evaluateInPage } from './evaluate.ts';
import type { WindowKeyboard } from './keyboard/window-keyboard.ts';
import type { PageDialogs } from './page-dialogs.ts';
import type { ProtocolConnection } from './protocol.ts';
import type { View } from './view.ts';

/** Timeout for a page that may hang. */
const RESPONSE_TIMEOUT_MS = 10_000;

type PageCommands = Pick<Page, 'edit' | 'toggleDevTools' | 'evaluate'>;

/** Creates the commands that menus and the app run in a page. */
export function createPageCommands(
  {
    connection: { browser },
    view: opening,
    keyboard,
  }: {
    readonly connection: ProtocolConnection;
    readonly view: Promise<View>;
    readonly keyboard: WindowKeyboard;
  },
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
      const { session } = await opening;
      const edit = async () => {
        // A key press is the only way to run an editing command. It goes to the page with the focus,
        // which sees a key without a name.
        const key = { commands: [action] };
        await session.send('Input.dispatchKeyEvent', { ...key, type: 'rawKeyDown' });
        await session.send('Input.dispatchKeyEvent', { type: 'keyUp' });
      };
      await during(() => keyboard.giveBack(edit));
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
