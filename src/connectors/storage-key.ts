/** Whose connector it is. */
export interface ConnectorOwner {
  readonly userId: string;
  readonly organizationId: string;
}

/** Storage keys of a former version have another beginning. */
export const CONNECTOR_STORAGE_KEY_PREFIX = 'user:';

/** Files everything that is stored about one server as one person uses it. */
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
