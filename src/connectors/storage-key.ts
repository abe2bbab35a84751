/** The user and organization that a connector belongs to. */
export interface ConnectorOwner {
  readonly userId: string;
  readonly organizationId: string;
}

/** Prefix of all storage keys, except those of old versions. */
export const CONNECTOR_STORAGE_KEY_PREFIX = 'user:';

/** Returns the key for everything that is stored about one user's connection to a server. */
export function connectorStorageKey(owner: ConnectorOwner, url: string): string {
  const user = encodeURIComponent(owner.userId);
  const organization = encodeURIComponent(owner.organizationId);
  return `${CONNECTOR_STORAGE_KEY_PREFIX}${user}/org:${organization}/${url}`;
}

export function parseConnectorStorageKey(
  key: string,
): (ConnectorOwner & { readonly url: string }) | undefined {
  const [, user, organization, url] = /^user:([^/]+)\/org:([^/]+)\/(.+)$/s.exec(key) ?? [];
  if (!user || !organization || !url) return undefined;
  try {
    return {
      userId: decodeURIComponent(user),
      organizationId: decodeURIComponent(organization),
      url,
    };
  } catch {
    return undefined;
  }
}
