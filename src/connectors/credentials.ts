import { isFiniteNumber, isRecord, isText, nonEmptyText } from '../common/records.ts';

/** Where a grant is revoked, as discovered when it was given: a later revocation needs no discovery. */
export interface RevocationTarget {
  /** The authorization server's issuer, or its address when its metadata names none. */
  readonly issuer: string;
  /** Null: the server offers none. */
  readonly revocationEndpoint: string | null;
}

/** What a connector's authorization in the browser has given. */
export interface ConnectorCredentials {
  readonly clientId: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  /** In milliseconds since 1970. Only informs: it is the server's 401 that tells of an end. */
  readonly accessTokenExpiresAt: number;
  readonly revocation?: RevocationTarget | undefined;
  readonly grantedScopes?: readonly string[] | undefined;
}

/** A refresh token that its authorization server still has to be told to forget. */
export interface PendingTokenRevoke {
  /** For the log. */
  readonly connectorId: string;
  readonly connectorKey: string;
  /** Who gave the grant up; null when it belonged to nobody. */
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
