import type { GatewayBrokerConnection } from '../account/gateway/connection.ts';
import type { LoopbackConnection } from '../common/loopback.ts';
import type { EnvironmentVariables } from './shell-environment.ts';

/** The app's own servers that the harness may call, and how the variables begin that tell it where. */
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

/** What the app has for a harness. Absent: not there. */
export interface HarnessServices extends HarnessServers {
  /** Asked by a start alone: it remembers which models the running harness has. */
  readonly gatewayBrokerConnection?: () => GatewayBrokerConnection | undefined;
  readonly assistantMaterials?: AssistantMaterialsLaunch | undefined;
  readonly builtinSkillsDir?: string | undefined;
}

type HarnessServers = { readonly [Name in ServerName]?: LoopbackConnection | undefined };

/** With this secret the app proves to the harness which material paths the person picked. */
export interface AssistantMaterialsLaunch {
  readonly secret: string;
  readonly userData: string;
}

/** A server that is not there has its names all the same, without a value. */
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

/** Where those that are there listen. */
export function serverUrls(services: HarnessServices): readonly string[] {
  const ports = SERVER_NAMES.map((name) => services[name]?.port);
  return ports.filter((port) => port !== undefined).map((port) => `http://127.0.0.1:${port}/`);
}

/** What no log line may say. */
export function secretsOf(services: HarnessServices): readonly string[] {
  const tokens = SERVER_NAMES.map((name) => services[name]?.token);
  return [...tokens, services.assistantMaterials?.secret].filter((secret) => secret !== undefined);
}
