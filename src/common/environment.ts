import {
  brandConfig,
  type EnvironmentIdentity,
  type EnvironmentName,
  isZavroEnvironment,
  ZAVRO_ENVIRONMENTS,
} from './brand.ts';
import { isPort } from './loopback.ts';
import { isRecord } from './records.ts';

/** Server addresses and client id of one environment, from the deployment file. */
export interface Deployment {
  readonly authOrigin: string;
  readonly appOrigin: string;
  readonly gatewayUrl: string | null;
  readonly updateOrigin: string | null;
  readonly clientId: string;
  /** Replaces the environment's ports, so that several runs from source can work side by side. */
  readonly ports?: { readonly harness: number; readonly broker: number };
}
export type Deployments = Readonly<Record<EnvironmentName, Deployment>>;

export interface Environment {
  readonly name: EnvironmentName;
  readonly identity: EnvironmentIdentity & { readonly id: string; readonly shortName: string };
  readonly auth: {
    readonly authOrigin: string;
    readonly appOrigin: string;
    readonly clientId: string;
    readonly callbackPath: string;
    readonly scopes: readonly string[];
  };
  readonly gatewayUrl: string | null;
  readonly updateOrigin: string | null;
  readonly connectorClient: { readonly clientId: string };
  readonly clientMetadataUrl: string | null;
}

export interface UpdateEndpoints {
  readonly origin: string;
  readonly policyUrl: string;
  versionFeedUrl(version: string): string;
}

export const CLIENT_METADATA_DOCUMENT_PATH = '/oauth/client-metadata.json';
export const AUTH_LOOPBACK_HOST = '127.0.0.1';

export function resolveEnvironment(name: EnvironmentName, deployment: Deployment): Environment {
  const identity: EnvironmentIdentity = brandConfig.identities[name];
  const updateOrigin = deployment.updateOrigin
    ? withoutTrailingSlashes(deployment.updateOrigin)
    : null;
  return {
    name,
    identity: {
      ...identity,
      ports: deployment.ports ?? identity.ports,
      id: identity.packageName,
      shortName: brandConfig.shortName,
    },
    auth: {
      authOrigin: withoutTrailingSlashes(deployment.authOrigin),
      appOrigin: withoutTrailingSlashes(deployment.appOrigin),
      clientId: deployment.clientId,
      callbackPath: brandConfig.auth.callbackPath,
      scopes: brandConfig.auth.scopes,
    },
    gatewayUrl:
      deployment.gatewayUrl === null ? null : withoutTrailingSlashes(deployment.gatewayUrl),
    updateOrigin,
    connectorClient: { clientId: deployment.clientId },
    clientMetadataUrl: clientMetadataDocumentUrl(updateOrigin),
  };
}

/** Parses the deployment file. Returns undefined if any environment is incomplete. */
export function parseDeployments(value: unknown): Deployments | undefined {
  if (!isRecord(value)) return undefined;
  const development = parseDeployment(value.development);
  const staging = parseDeployment(value.staging);
  const production = parseDeployment(value.production);
  return development && staging && production ? { development, staging, production } : undefined;
}

function parseDeployment(value: unknown): Deployment | undefined {
  if (!isRecord(value)) return undefined;
  const { authOrigin, appOrigin, gatewayUrl, updateOrigin, clientId, ports } = value;
  if (typeof authOrigin !== 'string' || typeof appOrigin !== 'string') return undefined;
  if (typeof clientId !== 'string' || clientId === '') return undefined;
  if (gatewayUrl !== null && typeof gatewayUrl !== 'string') return undefined;
  if (updateOrigin !== null && typeof updateOrigin !== 'string') return undefined;
  const servers = { authOrigin, appOrigin, gatewayUrl, updateOrigin, clientId };
  if (ports === undefined) return servers;
  if (!isRecord(ports) || !isPort(ports.harness) || !isPort(ports.broker)) return undefined;
  return { ...servers, ports: { harness: ports.harness, broker: ports.broker } };
}

export interface EnvironmentChoice {
  readonly packaged: boolean;
  /** Value of `ZAVRO_ENV`. Installed builds ignore it. */
  readonly variable: string | undefined;
  /** Content of the installed build's package.json. */
  readonly metadata: unknown;
}

/**
 * Returns the environment to run in. Throws for an invalid name, because a guess could open the
 * data of another environment.
 */
export function resolveZavroEnvironment(choice: EnvironmentChoice): EnvironmentName {
  if (!choice.packaged) {
    return choice.variable ? requireEnvironment('ZAVRO_ENV', choice.variable) : 'development';
  }
  const metadata = isRecord(choice.metadata) ? choice.metadata : {};
  if ('zavroEnvironment' in metadata) {
    return requireEnvironment('Packaged metadata zavroEnvironment', metadata.zavroEnvironment);
  }
  // Older builds have a channel instead of an environment. Unreadable metadata must never lead to
  // production.
  return metadata.ravkDesktopChannel === 'development' ? 'development' : 'staging';
}

function requireEnvironment(source: string, value: unknown): EnvironmentName {
  if (isZavroEnvironment(value)) return value;
  throw new Error(
    `${source} is ${JSON.stringify(value)}, which is not an environment. Use one of: ${ZAVRO_ENVIRONMENTS.join(', ')}.`,
  );
}

export function isInstalledNonDevelopment(packaged: boolean, name: EnvironmentName): boolean {
  return packaged && name !== 'development';
}

/**
 * Returns a separate name for staging and production runs from source code, so that they never
 * touch the data of an installed build.
 */
export function userDataDirectoryName(
  packaged: boolean,
  name: EnvironmentName,
  dataDirectory: string,
): string {
  return packaged || name === 'development' ? dataDirectory : `${dataDirectory}-local`;
}

export function resolveUpdateEndpoints(origin: string): UpdateEndpoints {
  const at = (path: string) => `${origin}${path.startsWith('/') ? '' : '/'}${path}`;
  return {
    origin,
    policyUrl: at(brandConfig.update.policyPath),
    versionFeedUrl: (version) =>
      at(brandConfig.update.versionPathTemplate.replace('{version}', () => version)),
  };
}

export function clientMetadataDocumentUrl(updateOrigin: string | null): string | null {
  const address = updateOrigin && URL.canParse(updateOrigin) ? new URL(updateOrigin) : undefined;
  return address?.protocol === 'https:'
    ? `${address.origin}${CLIENT_METADATA_DOCUMENT_PATH}`
    : null;
}

export function authRedirectUri(
  port: number,
  callbackPath: string = brandConfig.auth.callbackPath,
): string {
  return `http://${AUTH_LOOPBACK_HOST}:${port}${callbackPath}`;
}

/** Removes trailing slashes in linear time, because some addresses come from other servers. */
export function withoutTrailingSlashes(address: string): string {
  let { length } = address;
  while (address[length - 1] === '/') length -= 1;
  return address.slice(0, length);
}
