import { readAccessToken } from '../common/access-token.ts';
import { type StandIn, startStandIn } from '../common/stand-in.ts';
import { MCP_SERVER_PORTS } from '../mcp-server/main.ts';
import { type CatalogService, catalogOf } from '../mcp-server/services.ts';

/** The app server's stand-in. By itself: `node peers/app-server/main.ts`, then port 3001. */
export const APP_SERVER_NAME = 'orvane-app-server';
export interface AppServer extends StandIn<keyof typeof SCENARIOS> {
  /** Replaces the workspace's catalog of services. */
  offer(services: readonly CatalogService[]): void;
}

export interface AppServerOptions {
  readonly port?: number;
  /** The workspace's catalog to begin with; absent: an empty one. */
  readonly services?: readonly CatalogService[];
}

const WORKSPACE = 'GET /api/workspace';
const CATALOG = 'GET /s/:slug/api/desk/mcp-catalog';

const SCENARIOS = {
  'not-invited': {
    about: 'the person belongs to no workspace',
    on: WORKSPACE,
    answer: { body: { kind: 'notInvited' } },
  },
  'profile-required': {
    about: 'the profile is not complete',
    on: WORKSPACE,
    answer: { status: 428 },
  },
  unauthorized: {
    about: 'the token is refused',
    on: WORKSPACE,
    answer: { status: 401, body: { kind: 'unauthorized' } },
  },
  'web-page': {
    about: 'a web page in place of an answer',
    on: WORKSPACE,
    answer: { body: '<h1>Welcome to this network</h1>' },
  },
  'catalog-unavailable': {
    about: 'the catalog of services cannot be read',
    on: CATALOG,
    answer: { status: 503, body: '<h1>Service unavailable</h1>' },
  },
  unavailable: {
    about: 'every request fails',
    on: '*',
    answer: { status: 503, body: '<h1>Service unavailable</h1>' },
  },
  silent: { about: 'nothing is ever answered', on: '*', answer: 'silence' },
} as const;

export async function startAppServer(options: AppServerOptions = {}): Promise<AppServer> {
  let { services = [] } = options;
  const standIn = await startStandIn({
    name: APP_SERVER_NAME,
    port: options.port,
    routes: {
      [WORKSPACE]: ({ bearer }) => {
        const person = readAccessToken(bearer);
        if (!person) return { status: 401, body: { kind: 'unauthorized' } };
        return {
          body: person.workspace ? { kind: 'ok', ...person.workspace } : { kind: 'notInvited' },
        };
      },
      [CATALOG]: ({ bearer, parameters }) => {
        const person = readAccessToken(bearer);
        if (!person) return { status: 401, body: { kind: 'unauthorized' } };
        return person.workspace?.slug === parameters.slug
          ? { body: { services } }
          : { status: 404 };
      },
    },
    scenarios: SCENARIOS,
  });
  return Object.freeze<AppServer>({
    ...standIn,
    offer(offered) {
      services = offered;
    },
  });
}

if (import.meta.main) {
  const { external, internal } = MCP_SERVER_PORTS;
  const services = catalogOf({
    external: { origin: `http://127.0.0.1:${external}` },
    internal: { origin: `http://127.0.0.1:${internal}` },
  });
  const { origin } = await startAppServer({ port: 3001, services });
  console.log(`App server on ${origin}`);
}
