import type { StoredPersonalConnector } from '../personal-connectors.ts';
import { type ConnectorOwner, connectorStorageKey } from '../storage-key.ts';
import type { DeskCatalogService } from './catalog.ts';

/** One connector of the list, from the workspace's catalog or the person's own. */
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

/** Shares nothing that is stored with a service of the workspace at the same address. */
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

/** Whether the person's sign-in opens it, with no authorization of its own. */
export function usesManagedAccess({ kind }: ConnectorDescriptor): boolean {
  return kind === 'internal';
}
