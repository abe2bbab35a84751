import { createRequestMethods, type PageChannel } from '../common/page-channel.ts';
import { type ConnectorListEntry, connectorRequests, connectorsChanged } from './page-api.ts';

/** Creates the page global `ravkConnectors`. */
export function createConnectorsPageBridge(channel: PageChannel) {
  return Object.freeze({
    ...createRequestMethods(channel, connectorRequests),
    onChanged: (listener: (list: readonly ConnectorListEntry[]) => void) =>
      channel.subscribe(connectorsChanged, (list) => listener(list)),
  });
}
