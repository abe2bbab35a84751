import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import { nonEmptyText } from '../common/records.ts';
import { connectorRequests, connectorsChanged } from './channels.ts';
import type { ConnectorRegistry } from './registry/registry.ts';

/** Answers what the page asks of the connectors, and tells it of every change. */
export function registerConnectorIpcHandlers(options: {
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  readonly registry: Omit<ConnectorRegistry, 'bridge' | 'start' | 'stop'>;
}): void {
  const { requests, push, registry } = options;
  requests.handle(connectorRequests.list, registry.list);
  requests.handle(connectorRequests.personalStatus, registry.personalStatus);
  requests.handle(connectorRequests.directoryKnown, registry.directoryKnown);
  requests.handle(connectorRequests.refresh, registry.refreshFromUi);
  requests.handle(connectorRequests.addPersonal, ([input]) => registry.addPersonal(input));

  const onOne = [
    [connectorRequests.removePersonal, registry.removePersonal],
    [connectorRequests.connect, registry.connect],
    [connectorRequests.disconnect, registry.disconnect],
    [connectorRequests.reconnect, registry.reconnect],
    [connectorRequests.retry, registry.retry],
    [connectorRequests.cancel, registry.cancelConnect],
  ] as const;
  for (const [request, operation] of onOne) {
    requests.handle(request, ([id]) => operation(connectorId(id)));
  }
  registry.onChanged((list) => push(connectorsChanged, list));
}

function connectorId(value: unknown): string {
  const id = nonEmptyText(value);
  if (id === undefined) throw new Error('A connector id is required.');
  return id;
}
