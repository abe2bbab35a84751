import { isCount, isRecord, isText } from '../../common/records.ts';
import { createSignal } from '../../common/signal.ts';
import type { CdpEvent, CdpTransport } from '../../page-automation/index.ts';
import type { ChromeConnection } from '../connection.ts';
import { parseChromeTabList } from '../tab-info.ts';

/** Creates a transport for DevTools commands to the user's Chrome, through the extension. */
export function createExtensionCdpTransport(connection: ChromeConnection): CdpTransport {
  const attached = new Set<string>();
  const events = createSignal<[CdpEvent]>(() => {});

  function handleDetached(targetId: string, reason: string): void {
    if (attached.delete(targetId)) events.emit({ kind: 'detached', targetId, reason });
  }

  connection.onEvent(({ name, data }) => {
    if (!isRecord(data) || !isCount(data.tabId)) return;
    const targetId = String(data.tabId);
    const { method, params, reason } = data;
    if (name === 'debugger.event' && isText(method)) {
      events.emit({ kind: 'event', targetId, method, params });
    }
    if (name === 'debugger.detached')
      handleDetached(targetId, isText(reason) ? reason : 'detached');
    if (name === 'tabs.removed') handleDetached(targetId, 'tab closed');
  });
  connection.onClose(() => {
    for (const targetId of [...attached]) handleDetached(targetId, 'extension disconnected');
  });

  return Object.freeze<CdpTransport>({
    async targets(signal) {
      const tabs = parseChromeTabList(await connection.request('tabs.list', {}, signal));
      return tabs.map(({ tabId, url, title }) => ({ targetId: String(tabId), url, title }));
    },
    isAttached: (targetId) => !connection.closed && attached.has(targetId),
    async attach(targetId, signal) {
      const tabId = tabIdOf(targetId);
      if (attached.has(targetId)) throw new Error('debugger is already attached');
      await connection.request('debugger.attach', { tabId }, signal);
      attached.add(targetId);
    },
    async detach(targetId) {
      if (!attached.delete(targetId) || connection.closed) return;
      await connection.request('debugger.detach', { tabId: tabIdOf(targetId) }).catch(() => {});
    },
    async send(targetId, method, params, deadline) {
      const tabId = tabIdOf(targetId);
      if (!attached.has(targetId)) throw new Error('debugger is not attached');
      const command = { tabId, method, ...(params && { params }) };
      return Object(await connection.request('debugger.send', command, deadline?.signal));
    },
    subscribe: events.subscribe,
  });
}

function tabIdOf(targetId: string): number {
  const tabId = /^\d{1,15}$/.test(targetId) ? Number(targetId) : undefined;
  if (tabId === undefined) throw new Error(`unknown CDP target "${targetId}"`);
  return tabId;
}
