import type { StoredPersonalConnector } from '../personal-connectors.ts';
import { type ConnectorOwner, connectorStorageKey } from '../storage-key.ts';
import type { DeskCatalogService } from './catalog.ts';

/** Describes a connector from the workspace's catalog, or one that the user has added. */
export interface ConnectorDescriptor extends Omit<DeskCatalogService, 'url'> {
  readonly mcpUrl: string;
  readonly storageKey: string;
  readonly personal?: true | undefined;
}

export function connectorFromCatalog(
  { url, ...service }: DeskCatalogService,
  owner: ConnectorOwner,
): ConnectorDescriptor {
  return { ...service, mcpUrl: url, storageKey: connectorStorageKey(owner, url) };
}

/** Uses another storage key than a service of the workspace with the same URL. */
export function connectorFromPersonal(
  connector: StoredPersonalConnector,
  { userId, organizationId }: ConnectorOwner,
): ConnectorDescriptor {
  const { mcpUrl } = connector;
  const owner = { userId, organizationId: `personal:${organizationId}` };
  return {
    ...connector,
    description: mcpUrl,
    kind: 'external',
    storageKey: connectorStorageKey(owner, mcpUrl),
    personal: true,
  };
}

/** Returns true for a service that accepts the user's sign-in to this app. */
export function usesManagedAccess({ kind }: ConnectorDescriptor): boolean {
  return kind === 'internal';
}
