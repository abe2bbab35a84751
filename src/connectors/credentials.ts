import { isFiniteNumber, isRecord, isText, nonEmptyText } from '../common/records.ts';

/** Where a grant can be revoked. Stored with the grant, so that revoking it needs no discovery. */
export interface RevocationTarget {
  /** Issuer of the grant, or the server's URL if the metadata names no issuer. */
  readonly issuer: string;
  /** Null if the server has none. */
  readonly revocationEndpoint: string | null;
}

/** Stored grant of a connector that the user has authorized in the browser. */
export interface ConnectorCredentials {
  readonly clientId: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  /** Milliseconds since 1970. Only for information: tokens are refreshed after a 401 response. */
  readonly accessTokenExpiresAt: number;
  readonly revocation?: RevocationTarget | undefined;
  /** Token endpoint of the grant, if its origin is not that of the issuer. */
  readonly foreignTokenEndpoint?: string | undefined;
  readonly grantedScopes?: readonly string[] | undefined;
}

/** A grant that still has to be revoked at its authorization server. */
export interface PendingTokenRevoke {
  /** Only for the log. */
  readonly connectorId: string;
  readonly connectorKey: string;
  /** Owner of the grant. Null if the grant was never stored. */
  readonly userId: string | null;
  readonly resourceMetadataUrl: string;
  readonly resource: string;
  readonly preferredAuthorizationServer?: string | undefined;
  readonly clientId: string;
  readonly refreshToken: string;
  readonly revocation?: RevocationTarget | undefined;
  readonly requestedAt: number;
}

export function parseCredentials(value: unknown): ConnectorCredentials | undefined {
  if (!isRecord(value)) return undefined;
  const clientId = nonEmptyText(value.clientId);
  const accessToken = nonEmptyText(value.accessToken);
  const refreshToken = nonEmptyText(value.refreshToken);
  const foreignTokenEndpoint = nonEmptyText(value.foreignTokenEndpoint);
  const { accessTokenExpiresAt, grantedScopes } = value;
  if (!clientId || !accessToken || !refreshToken || !isFiniteNumber(accessTokenExpiresAt)) {
    return undefined;
  }
  return {
    clientId,
    accessToken,
    refreshToken,
    accessTokenExpiresAt,
    revocation: parseRevocationTarget(value.revocation),
    ...(foreignTokenEndpoint && { foreignTokenEndpoint }),
    grantedScopes: Array.isArray(grantedScopes)
      ? grantedScopes.filter(isText).filter(Boolean)
      : undefined,
  };
}

export function parsePendingTokenRevoke(value: unknown): PendingTokenRevoke | undefined {
  if (!isRecord(value)) return undefined;
  const connectorId = nonEmptyText(value.connectorId);
  const connectorKey = nonEmptyText(value.connectorKey);
  const resourceMetadataUrl = nonEmptyText(value.resourceMetadataUrl);
  const resource = nonEmptyText(value.resource);
  const clientId = nonEmptyText(value.clientId);
  const refreshToken = nonEmptyText(value.refreshToken);
  const { requestedAt } = value;
  if (!connectorId || !connectorKey || !resourceMetadataUrl || !resource) return undefined;
  if (!clientId || !refreshToken || !isFiniteNumber(requestedAt)) return undefined;
  return {
    connectorId,
    connectorKey,
    userId: nonEmptyText(value.userId) ?? null,
    resourceMetadataUrl,
    resource,
    preferredAuthorizationServer: nonEmptyText(value.preferredAuthorizationServer),
    clientId,
    refreshToken,
    revocation: parseRevocationTarget(value.revocation),
    requestedAt,
  };
}

export function parseRevocationTarget(value: unknown): RevocationTarget | undefined {
  if (!isRecord(value)) return undefined;
  const issuer = nonEmptyText(value.issuer);
  const revocationEndpoint =
    value.revocationEndpoint === null ? null : nonEmptyText(value.revocationEndpoint);
  return issuer && revocationEndpoint !== undefined ? { issuer, revocationEndpoint } : undefined;
}
