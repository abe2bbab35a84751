import { setTimeout as sleep } from 'node:timers/promises';
import type { EditAction, Page } from '../platform.ts';
import { evaluateInPage } from './evaluate.ts';
import type { PageDialogs } from './page-dialogs.ts';
import type { ProtocolConnection } from './protocol.ts';
import type { View } from './view.ts';

/** After this a page that hangs has no answer any more. */
const ANSWER_LIMIT = 10_000;

/**
 * A window behind another one has the keyboard nowhere. In the page it passes on to the frame that had it,
 * and until then the page's word is that of before.
 */
const UNTIL_FOCUSED = `(async () => {
  let turn = 0;
  do await new Promise((resolve) => setTimeout(resolve, 50));
  while (!document.hasFocus() && (turn += 1) < 60);
})()`;

type PageCommands = Pick<Page, 'edit' | 'toggleDevTools' | 'evaluate'>;

/** What a person has a page do from outside of it, as by a menu. */
export function createPageCommands(
  { browser }: ProtocolConnection,
  opening: Promise<View>,
  { during }: Pick<PageDialogs, 'during'>,
): PageCommands {
  let devTools: string | undefined;

  /** A person may have closed them by themselves. */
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
        // The key would go to whatever has the keyboard, and that takes a moment to pass from a menu.
        await evaluateInPage(session, UNTIL_FOCUSED);
        // The page sees a key without a name, and what the key does is all that counts.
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
      const limit = sleep(ANSWER_LIMIT, undefined, { ref: false }).then(() => {
        throw new Error('The page does not answer.');
      });
      return Promise.race([during(() => evaluateInPage<unknown>(session, script)), limit]);
    },
  };
}
