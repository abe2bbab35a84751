import type { PageChannel, PagePush } from '../../common/page-channel.ts';
import { nonEmptyText } from '../../common/records.ts';
import { createSignal } from '../../common/signal.ts';
import {
  AGENT_BROWSER_IPC,
  parseAgentTabClose,
  parseAgentTabLock,
  parseAgentTabOpen,
} from './page-api.ts';

/** The page global `ravkDesktop.agentBrowser`. */
export function createAgentBrowserBridge(channel: PageChannel) {
  const { host, takeOver, giveBack, open, close, lock } = AGENT_BROWSER_IPC;

  /** Returns a function that subscribes to a push. Invalid values are dropped. */
  function fanOut<Value>(
    declaration: PagePush<[Value]>,
    parse: (value: unknown) => Value | undefined,
  ) {
    const pushed = createSignal<[Value]>((error) =>
      console.error('[Orvane AI] agent browser handler failed', error),
    );
    channel.subscribe(declaration, (given) => {
      const value = parse(given);
      if (value !== undefined) pushed.emit(value);
    });
    return pushed.subscribe;
  }
  const requestFor = (request: typeof takeOver) => async (given: string) => {
    const lease = nonEmptyText(given);
    return lease !== undefined && (await channel.request(request, { lease })) === true;
  };

  return Object.freeze({
    host: () => channel.request(host),
    onOpen: fanOut(open, parseAgentTabOpen),
    onClose: fanOut(close, parseAgentTabClose),
    onLock: fanOut(lock, parseAgentTabLock),
    takeOver: requestFor(takeOver),
    giveBack: requestFor(giveBack),
  });
}
