import { errorCode } from '../common/errors.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import { nonEmptyText } from '../common/records.ts';
import { connectorRequests, connectorsChanged } from './page-api.ts';
import type { ConnectorRegistry } from './registry/registry.ts';

/** Handles the page's requests about connectors, and notifies the page of changes. */
export function registerConnectorIpcHandlers(options: {
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  readonly registry: Omit<ConnectorRegistry, 'bridge' | 'start' | 'stop'>;
  /** Called when the user refreshes the list, to refresh other data on the page as well. */
  readonly onManualRefresh?: (() => void) | undefined;
}): void {
  const { requests, push, registry, onManualRefresh } = options;
  const handle: PageRequestRegistry['handle'] = (declaration, handler) =>
    requests.handle(declaration, async (...args) => {
      try {
        return await handler(...args);
      } catch (error) {
        throw withoutPath(error);
      }
    });
  handle(connectorRequests.list, registry.list);
  handle(connectorRequests.personalStatus, registry.personalStatus);
  handle(connectorRequests.directoryKnown, registry.directoryKnown);
  handle(connectorRequests.refresh, () => {
    onManualRefresh?.();
    return registry.refreshFromUi();
  });
  handle(connectorRequests.addPersonal, ([input]) => registry.addPersonal(input));

  const operationsById = [
    [connectorRequests.removePersonal, registry.removePersonal],
    [connectorRequests.connect, registry.connect],
    [connectorRequests.disconnect, registry.disconnect],
    [connectorRequests.reconnect, registry.reconnect],
    [connectorRequests.retry, registry.retry],
    [connectorRequests.cancel, registry.cancelConnect],
  ] as const;
  for (const [request, operation] of operationsById) {
    handle(request, ([id]) => operation(connectorId(id)));
  }
  registry.onChanged((list) => push(connectorsChanged, list));
}

/** Removes the path from a file system error, because pages must not see paths. */
function withoutPath(error: unknown): unknown {
  if (!(error instanceof Error) || errorCode(error) === undefined) return error;
  return new Error(error.message.replace(/ '.*/s, ''));
}

function connectorId(value: unknown): string {
  const id = nonEmptyText(value);
  if (id === undefined) throw new Error('A connector id is required.');
  return id;
}
