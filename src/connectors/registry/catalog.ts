import { workspaceUrl } from '../../account/index.ts';
import type { SendHttpRequest } from '../../common/http-request.ts';
import { isSecureAddress } from '../../common/page-address.ts';
import { isFiniteNumber, isOneOf, isRecord, isText, parseJson } from '../../common/records.ts';
import { MAX_TIMER_MS } from '../../common/wait.ts';
import { boundedMcpFetch, isSuccess } from '../mcp/exchange.ts';
import { PERSONAL_ID_PREFIX } from '../personal-connectors.ts';

/** A service in the workspace's catalog. */
export interface DeskCatalogService {
  readonly id: string;
  readonly name: string;
  readonly description?: string | undefined;
  /** Exactly as in the catalog, because it is part of the storage key. */
  readonly url: string;
  /** "internal" services accept the user's sign-in to this app. Others need their own grant. */
  readonly kind: 'internal' | 'external';
  readonly requestTimeoutMs: number;
  /** Sorted scopes of an internal service. Undefined if the catalog does not list any. */
  readonly scopes?: readonly string[] | undefined;
}

export type DeskCatalogResult =
  | { readonly kind: 'ok'; readonly services: readonly DeskCatalogService[] }
  | { readonly kind: 'unavailable'; readonly message: string };

const KINDS = ['internal', 'external'] as const;
const DEFAULT_REQUEST_TIMEOUT_MS = 60_000;

/** Returns the catalog's URL. The catalog also lists services that the user has no access to. */
export function deskCatalogUrl(appOrigin: string, slug: string): string | undefined {
  return workspaceUrl(appOrigin, slug, ['api', 'desk', 'mcp-catalog'], { includeUngranted: 1 });
}

/** Loads the catalog. Never rejects. */
export async function fetchDeskCatalog(options: {
  readonly url: string;
  readonly accessToken: string;
  readonly timeoutMs: number;
  readonly request?: SendHttpRequest | undefined;
  readonly signal?: AbortSignal;
}): Promise<DeskCatalogResult> {
  const { accessToken, timeoutMs, ...target } = options;
  const response = await boundedMcpFetch({
    ...target,
    timeoutMs,
    method: 'GET',
    headers: { accept: 'application/json', authorization: `Bearer ${accessToken}` },
    redirects: 'same-origin',
  });
  if (response.kind === 'timeout') {
    return unavailable(`The MCP catalog did not answer within ${timeoutMs} ms`);
  }
  if (response.kind === 'network-error') {
    return unavailable(`Could not reach the MCP catalog: ${response.message}`);
  }
  if (!isSuccess(response.status))
    return unavailable(`The MCP catalog answered ${response.status}`);
  const body = parseJson(response.body);
  if (!body) return unavailable('The MCP catalog answered with a non-JSON body');
  const services = parseDeskCatalog(body.value);
  return services
    ? { kind: 'ok', services }
    : unavailable('The MCP catalog response carried no services array');
}

function unavailable(message: string): DeskCatalogResult {
  return { kind: 'unavailable', message };
}

/** Skips unusable services. If two have the same id, the first is used. */
function parseDeskCatalog(body: unknown): readonly DeskCatalogService[] | undefined {
  if (!isRecord(body) || !Array.isArray(body.services)) return undefined;
  const services = new Map<string, DeskCatalogService>();
  for (const service of body.services.map(parseService)) {
    if (service && !services.has(service.id)) services.set(service.id, service);
  }
  return [...services.values()];
}

function parseService(value: unknown): DeskCatalogService | undefined {
  if (!isRecord(value)) return undefined;
  const id = trimmed(value.id);
  const name = trimmed(value.name);
  const url = trimmed(value.url);
  const { kind, timeoutSeconds, scopes } = value;
  if (!id || !name || !url || !isOneOf(KINDS, kind)) return undefined;
  if (id.startsWith(PERSONAL_ID_PREFIX) || !isSecureAddress(url)) return undefined;
  return {
    id,
    name,
    description: trimmed(value.description),
    url,
    kind,
    requestTimeoutMs: timeoutOf(timeoutSeconds),
    scopes: kind === 'internal' && Array.isArray(scopes) ? canonicalScopes(scopes) : undefined,
  };
}

function timeoutOf(seconds: unknown): number {
  if (!isFiniteNumber(seconds) || seconds <= 0) return DEFAULT_REQUEST_TIMEOUT_MS;
  return Math.min(Math.max(Math.round(seconds * 1000), 1), MAX_TIMER_MS);
}

/** Sorts the scopes and removes duplicates, so that equal lists have the same JSON. */
function canonicalScopes(scopes: readonly unknown[]): readonly string[] {
  return [...new Set(scopes.map(trimmed).filter((scope) => scope !== undefined))].sort();
}

/** Returns undefined for a blank text. */
function trimmed(value: unknown): string | undefined {
  return isText(value) ? value.trim() || undefined : undefined;
}
