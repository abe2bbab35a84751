import { createSignal } from '../../common/signal.ts';
import type { CdpEvent, CdpTransport } from '../../page-automation/index.ts';
import type { DevTools, Guest } from '../../platform/index.ts';

let lastId = 0;

/** Creates a transport to the page of a guest, which is its only target. */
export function createWebviewCdpTransport(guest: Guest): CdpTransport {
  const targetId = `webview-${++lastId}`;
  const events = createSignal<[CdpEvent]>(() => {});
  let devTools: DevTools | undefined;

  function check(id: string, signal: AbortSignal | undefined): void {
    signal?.throwIfAborted();
    if (id !== targetId) throw new Error(`unknown CDP target "${id}"`);
    if (guest.destroyed) throw new Error('the page is gone');
  }

  return Object.freeze<CdpTransport>({
    async targets(signal) {
      signal?.throwIfAborted();
      return guest.destroyed ? [] : [{ targetId, url: guest.address, title: guest.title }];
    },
    isAttached: (id) => id === targetId && devTools !== undefined,
    async attach(id, signal) {
      check(id, signal);
      const opened = await guest.openDevTools();
      devTools?.close();
      devTools = opened;
      opened.onEvent((method, params) => events.emit({ kind: 'event', targetId, method, params }));
      opened.onClosed(() => {
        if (devTools !== opened) return;
        devTools = undefined;
        events.emit({ kind: 'detached', targetId, reason: 'closed' });
      });
    },
    async detach(id) {
      if (id === targetId) devTools?.close();
    },
    async send(id, method, parameters, deadline) {
      check(id, deadline?.signal);
      if (!devTools) throw new Error('the page is not attached');
      return Object(await devTools.send(method, parameters, deadline));
    },
    subscribe: events.subscribe,
  });
}
