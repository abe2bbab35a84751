import { type PageChannel, requestsOf } from '../common/page-channel.ts';
import { type ConnectorListEntry, connectorRequests, connectorsChanged } from './channels.ts';

/** The page global `ravkConnectors`. */
export function createConnectorsBridge(channel: PageChannel) {
  return Object.freeze({
    ...requestsOf(channel, connectorRequests),
    onChanged: (listener: (list: readonly ConnectorListEntry[]) => void) =>
      channel.subscribe(connectorsChanged, (list) => listener(list)),
  });
}
