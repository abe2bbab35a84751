import { isOneOf } from './records.ts';

/** Each environment is a separate application. They never share data, URL schemes or ports. */
export const ZAVRO_ENVIRONMENTS = ['development', 'staging', 'production'] as const;
export type EnvironmentName = (typeof ZAVRO_ENVIRONMENTS)[number];

export interface EnvironmentIdentity {
  readonly productName: string;
  readonly appId: string;
  readonly packageName: string;
  readonly artifactPrefix: string;
  readonly dataDirectory: string;
  readonly launchProtocol: string;
  readonly ports: { readonly harness: number; readonly broker: number };
}

export const BRAND_SHORT_NAME = 'Orvane AI';

/** Settings that are the same in every deployment. The deployment file has the server addresses. */
export const brandConfig = {
  shortName: BRAND_SHORT_NAME,
  update: { policyPath: '/policy.json', versionPathTemplate: '/v{version}/' },
  auth: {
    callbackPath: '/oauth/callback',
    scopes: ['openid', 'email', 'profile', 'organizations', 'offline_access'],
  },
  identities: {
    development: {
      productName: 'Orvane AI Dev',
      appId: 'com.zavro.desk.dev',
      packageName: 'zavro-desk-dev',
      artifactPrefix: 'zavro-desk-dev',
      dataDirectory: 'zavro-desk-dev',
      launchProtocol: 'orvaneai-dev',
      ports: { harness: 43130, broker: 43132 },
    },
    staging: {
      productName: 'Orvane AI Staging',
      appId: 'com.zavro.desk.staging',
      packageName: 'zavro-desk-staging',
      artifactPrefix: 'zavro-desk-staging',
      dataDirectory: 'zavro-desk-staging',
      launchProtocol: 'orvaneai-staging',
      ports: { harness: 43139, broker: 43141 },
    },
    production: {
      productName: 'Orvane AI',
      appId: 'com.zavro.desk',
      packageName: 'zavro-desk',
      artifactPrefix: 'zavro-desk',
      dataDirectory: 'zavro-desk',
      launchProtocol: 'orvaneai',
      ports: { harness: 43129, broker: 43131 },
    },
  },
} as const satisfies {
  readonly identities: Readonly<Record<EnvironmentName, EnvironmentIdentity>>;
  readonly [fact: string]: unknown;
};

/** Returns the background color of all windows and pages. One color avoids flashes between them. */
export function windowBackground(dark: boolean): string {
  return dark ? '#141416' : '#f8f8f6';
}

export function isZavroEnvironment(value: unknown): value is EnvironmentName {
  return isOneOf(ZAVRO_ENVIRONMENTS, value);
}

export const ENVIRONMENT_ARGUMENT_PREFIX = '--zavro-environment=';

/** Argument that tells a page that the app runs from its source code. */
export const DEVELOPMENT_MODE_ARGUMENT = '--ravk-desktop-development-mode';

/**
 * Argument that tells a page that its window has no title bar, so the system's window buttons cover
 * part of the page.
 */
export const WINDOWS_TITLEBAR_ARGUMENT = '--ravk-desktop-windows-titlebar';

/** Returns the arguments that tell a page its environment. */
export function environmentArguments(name: EnvironmentName): readonly string[] {
  return [`${ENVIRONMENT_ARGUMENT_PREFIX}${name}`];
}

/** Reads the environment from a page's arguments. Only the first one counts, even if invalid. */
export function environmentFromArgv(argv: readonly unknown[]): EnvironmentName | undefined {
  const argument = argv.find(
    (value): value is string =>
      typeof value === 'string' && value.startsWith(ENVIRONMENT_ARGUMENT_PREFIX),
  );
  const name = argument?.slice(ENVIRONMENT_ARGUMENT_PREFIX.length);
  return isZavroEnvironment(name) ? name : undefined;
}

export function productNameFromArgv(argv: readonly unknown[]): string {
  const name = environmentFromArgv(argv);
  return name ? brandConfig.identities[name].productName : BRAND_SHORT_NAME;
}
