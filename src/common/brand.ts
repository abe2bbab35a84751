import { isOneOf } from './records.ts';

/** The environments, each an application of its own: its data, scheme and ports are never shared. */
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

/** What is the same in every deployment. Where its servers stand is in the deployment file. */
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

/** What every page of the app stands on, so that nothing flashes between two of them. */
export function windowBackground(dark: boolean): string {
  return dark ? '#141416' : '#f8f8f6';
}

export function isZavroEnvironment(value: unknown): value is EnvironmentName {
  return isOneOf(ZAVRO_ENVIRONMENTS, value);
}

export const ENVIRONMENT_ARGUMENT_PREFIX = '--zavro-environment=';

/** Tells the pages that the app runs from its sources. */
export const DEVELOPMENT_MODE_ARGUMENT = '--ravk-desktop-development-mode';

/** Tells the pages that the window has no title bar, and the system's buttons lie over them. */
export const WINDOWS_TITLEBAR_ARGUMENT = '--ravk-desktop-windows-titlebar';

/** How a page of the app learns which environment it belongs to. */
export function environmentArguments(name: EnvironmentName): readonly string[] {
  return [`${ENVIRONMENT_ARGUMENT_PREFIX}${name}`];
}

/** Only the first environment argument counts, valid or not. */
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
