import type { GatewayBrokerConnection } from '../account/gateway/connection.ts';
import type { LoopbackConnection } from '../common/loopback.ts';
import type { EnvironmentVariables } from './shell-environment.ts';

/**
 * The app's servers that the harness may call. The environment variables for a server's port and
 * token start with its prefix.
 */
const SERVER_VARIABLES = {
  connectorsBridge: 'RAVK_CONNECTORS_BRIDGE',
  gatewayBroker: 'RAVK_GATEWAY_BROKER',
  agentBrowser: 'RAVK_BROWSER_USE',
  chromeMcp: 'RAVK_CHROME_MCP',
  feishuBot: 'RAVK_FEISHU_BOT',
  myFiles: 'RAVK_MY_FILES',
  workflowSources: 'RAVK_WORKFLOW_SOURCES',
} as const;

type ServerName = keyof typeof SERVER_VARIABLES;
const SERVER_NAMES = Object.keys(SERVER_VARIABLES) as readonly ServerName[];

/** What the app offers to a harness. Members are undefined if a service is not available. */
export interface HarnessServices extends HarnessServers {
  /** Call only to start a harness: the broker remembers which models the running harness has. */
  readonly gatewayBrokerConnection?: () => GatewayBrokerConnection | undefined;
  readonly assistantMaterials?: AssistantMaterialsLaunch | undefined;
  readonly builtinSkillsDir?: string | undefined;
}

type HarnessServers = { readonly [Name in ServerName]?: LoopbackConnection | undefined };

/** Allows the app to prove to the harness which material paths the user picked. */
export interface AssistantMaterialsLaunch {
  readonly secret: string;
  readonly userData: string;
}

/**
 * Returns the environment variables for all servers. They are undefined for servers that do not
 * run.
 */
export function serverVariables(services: HarnessServices): EnvironmentVariables {
  return Object.fromEntries(
    SERVER_NAMES.flatMap((name) => {
      const { port, token } = services[name] ?? {};
      const prefix = SERVER_VARIABLES[name];
      return [
        [`${prefix}_PORT`, port === undefined ? undefined : String(port)],
        [`${prefix}_TOKEN`, token],
      ];
    }),
  );
}

/** Returns the URLs of all servers that run. */
export function serverUrls(services: HarnessServices): readonly string[] {
  const ports = SERVER_NAMES.map((name) => services[name]?.port);
  return ports.filter((port) => port !== undefined).map((port) => `http://127.0.0.1:${port}/`);
}

/** Returns all secrets of the services. No log line may contain them. */
export function secretsOf(services: HarnessServices): readonly string[] {
  const tokens = SERVER_NAMES.map((name) => services[name]?.token);
  return [...tokens, services.assistantMaterials?.secret].filter((secret) => secret !== undefined);
}
