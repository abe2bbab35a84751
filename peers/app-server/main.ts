import { unavailable } from '../common/faults.ts';
import { type StandIn, startStandIn } from '../common/stand-in.ts';
import { MCP_SERVER_PORTS } from '../mcp-server/main.ts';
import { type CatalogService, createCatalogList } from '../mcp-server/services.ts';
import { OBJECT_STORAGE_PORT } from '../object-storage/main.ts';
import { createAssistants } from './assistants.ts';
import { createCatalog } from './catalog.ts';
import { createCloudSpace } from './cloud-space.ts';
import { createFiles } from './files.ts';
import { createImAudit } from './im-audit.ts';
import { createMarket } from './market.ts';
import { createPublishing } from './publishing.ts';
import type { ServerModule } from './server-module.ts';
import { createWorkspaceCheck } from './workspace.ts';

/** The app server's stand-in. `node peers/app-server/main.ts` starts it alone, on port 3001. */
export const APP_SERVER_NAME = 'orvane-app-server';

export interface AppServerOptions {
  readonly port?: number;
  /** The initial catalog of the workspace. Empty if absent. */
  readonly services?: readonly CatalogService[];
  /** The object storage that keeps the contents of files. */
  readonly storageOrigin?: string;
}

/**
 * Creates one part for each subsystem that uses this server. Tests use the parts by their names.
 */
function createParts(options: AppServerOptions) {
  const files = createFiles(options.storageOrigin ?? `http://127.0.0.1:${OBJECT_STORAGE_PORT}`);
  const market = createMarket();
  return {
    assistants: createAssistants({ files, market }),
    catalog: createCatalog(options.services),
    cloudSpace: createCloudSpace(),
    files,
    imAudit: createImAudit(),
    market,
    publishing: createPublishing(market),
    workspace: createWorkspaceCheck(),
  };
}

const SCENARIOS = {
  unavailable: { about: 'every request fails', on: '*', response: unavailable },
  blocked: {
    about: 'a web filter refuses every request in place of the server',
    on: '*',
    response: { status: 403, body: '<h1>Blocked by your company</h1>' },
  },
  silent: { about: 'no request gets a response', on: '*', response: 'silence' },
} as const;

type Parts = ReturnType<typeof createParts>;
type ScenarioName =
  keyof typeof SCENARIOS | { [Name in keyof Parts]: keyof Parts[Name]['scenarios'] }[keyof Parts];
export type AppServer = StandIn<ScenarioName> & Parts;

export async function startAppServer(options: AppServerOptions = {}): Promise<AppServer> {
  const parts = createParts(options);
  const all: readonly ServerModule[] = Object.values(parts);
  const standIn = await startStandIn<string>({
    name: APP_SERVER_NAME,
    port: options.port,
    routes: Object.assign({}, ...all.map(({ routes }) => routes)),
    scenarios: Object.assign({}, SCENARIOS, ...all.map(({ scenarios }) => scenarios)),
  });
  return Object.freeze({ ...standIn, ...parts });
}

if (import.meta.main) {
  const { external, internal } = MCP_SERVER_PORTS;
  const services = createCatalogList({
    external: { origin: `http://127.0.0.1:${external}` },
    internal: { origin: `http://127.0.0.1:${internal}` },
  });
  const { origin } = await startAppServer({ port: 3001, services });
  console.log(`App server on ${origin}`);
}
