import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { readAccessToken } from '../common/access-token.ts';
import { delayed, unavailable } from '../common/faults.ts';
import {
  type ResponseChunks,
  type Routes,
  type StandIn,
  type StandInRequest,
  type StandInResponse,
  startStandIn,
} from '../common/stand-in.ts';
import { createAuthorization, invalidGrant, REVOKE_ROUTE, TOKEN_ROUTE } from './authorization.ts';
import { type CatalogService, TEST_SERVICES, type TestService } from './services.ts';

/**
 * Stand-ins for MCP servers that users connect. The "external" ones have their own sign-in, the
 * "internal" ones belong to the workspace and accept its auth server. `node
 * peers/mcp-server/main.ts` starts both alone, on ports 3200 and 3300.
 */
export const MCP_SERVER_NAMES = {
  external: 'partner-services',
  internal: 'orvane-services',
} as const;
export const MCP_SERVER_PORTS = { external: 3200, internal: 3300 } as const;
export type McpServer = StandIn<keyof typeof SCENARIOS>;

export interface McpServerOptions {
  readonly port?: number;
  readonly kind: CatalogService['kind'];
  /** The auth server whose tokens the workspace's own services accept. */
  readonly authOrigin: string;
}

const MCP = 'POST /:service/mcp';

/** A token that was rejected once is rejected by every later request. */
const refusedTokens = new Set<unknown>();

const SCENARIOS = {
  unauthorized: { about: 'a token is no longer accepted', on: MCP, response: refuseToken },
  'session-lost': { about: 'the server has lost its sessions', on: MCP, response: { status: 404 } },
  unavailable: { about: 'the tools fail', on: MCP, response: unavailable },
  'old-protocol': {
    about: 'the server uses an older protocol version',
    on: MCP,
    response: { status: 405, body: 'Method not allowed' },
  },
  events: {
    about:
      'results arrive as events, cut in the middle of a character and followed by a notification',
    on: MCP,
    response: asEvents(true),
  },
  'endless-events': {
    about: 'results arrive in an event stream that never ends',
    on: MCP,
    response: asEvents(false),
  },
  'tools-silent': { about: 'requests get no response', on: MCP, response: 'silence' },
  'token-late': { about: 'a token takes a second', on: TOKEN_ROUTE, response: delayed(1000) },
  'token-silent': {
    about: 'the token request gets no response',
    on: TOKEN_ROUTE,
    response: 'silence',
  },
  'token-unavailable': { about: 'no token can be issued', on: TOKEN_ROUTE, response: unavailable },
  'grant-refused': {
    about: 'a refresh token is rejected',
    on: TOKEN_ROUTE,
    response: invalidGrant(),
  },
  'grant-revoked': {
    about: 'an administrator has revoked the grant',
    on: TOKEN_ROUTE,
    response: invalidGrant('grant_revoked'),
  },
  'client-unknown': {
    about: 'the client registration is lost',
    on: TOKEN_ROUTE,
    response: { status: 401, body: { error: 'invalid_client' } },
  },
  'revoke-unavailable': {
    about: 'no token can be revoked',
    on: REVOKE_ROUTE,
    response: unavailable,
  },
  silent: { about: 'no request gets a response', on: '*', response: 'silence' },
} as const;

export function startMcpServer({ port, kind, authOrigin }: McpServerOptions): Promise<McpServer> {
  const services = new Map(Object.entries(TEST_SERVICES[kind]));
  const sessions = new Set<unknown>();

  const routes: Routes = {
    ...(kind === 'external' && createAuthorization()),

    'GET /.well-known/oauth-protected-resource/:service/mcp': ({ origin, parameters }) => {
      const access = services.get(parameters.service ?? '')?.access;
      if (!access || access === 'open') return { status: 404 };
      return {
        body: {
          resource: `${origin}/${parameters.service}/mcp`,
          authorization_servers: [access === 'login' ? authOrigin : origin],
        },
      };
    },

    [MCP]: (request) => {
      const { origin, parameters, headers, body } = request;
      const service = services.get(parameters.service ?? '');
      if (!service) return { status: 404 };
      if (!isAdmitted(service, request)) {
        const metadata = `${origin}/.well-known/oauth-protected-resource/${parameters.service}/mcp`;
        const challenge = `Bearer resource_metadata="${metadata}"`;
        return { status: 401, headers: { 'www-authenticate': challenge } };
      }
      if (body.method === 'initialize') {
        const session = randomUUID();
        sessions.add(session);
        const response = reply(body.id, {
          protocolVersion: '2025-11-25',
          capabilities: { tools: {} },
          serverInfo: { name: service.name, version: '1.0.0' },
        });
        return { ...response, headers: { 'mcp-session-id': session } };
      }
      if (!sessions.has(headers['mcp-session-id'])) return { status: 404 };
      if (body.id === undefined) return { status: 202 };
      if (body.method === 'tools/list') {
        const tools = service.tools.map(({ answer: _, ...tool }) => tool);
        return reply(body.id, { tools });
      }
      const { name, arguments: values } = Object(body.params);
      const tool = service.tools.find((entry) => entry.name === name);
      if (body.method !== 'tools/call' || !tool) {
        const error = { code: -32602, message: `Unknown tool: ${name}` };
        return { body: { jsonrpc: '2.0', id: body.id, error } };
      }
      return reply(body.id, { content: [{ type: 'text', text: tool.answer(Object(values)) }] });
    },
  };
  return startStandIn({ name: MCP_SERVER_NAMES[kind], port, routes, scenarios: SCENARIOS });
}

function isAdmitted(
  { access }: TestService,
  { bearer, origin, parameters }: StandInRequest,
): boolean {
  const resource = `${origin}/${parameters.service}/mcp`;
  if (access === 'open') return true;
  return !refusedTokens.has(bearer) && readAccessToken(bearer, resource) !== undefined;
}

function refuseToken(_real: StandInResponse, { bearer }: StandInRequest): StandInResponse {
  refusedTokens.add(bearer);
  return { status: 401 };
}

function reply(id: unknown, result: Readonly<Record<string, unknown>>): StandInResponse {
  return { body: { jsonrpc: '2.0', id, result } };
}

function asEvents(ends: boolean) {
  async function* events(body: unknown): ResponseChunks {
    const event = Buffer.from(`event: message\ndata: ${JSON.stringify(body)}\n\n`);
    // Cuts the first multi-byte character in the middle, if there is one.
    const middle = event.findIndex((byte) => byte > 127) + 1;
    yield event.subarray(0, middle);
    await wait(20);
    yield event.subarray(middle);
    yield 'data: {"jsonrpc":"2.0","method":"notifications/message","params":{}}\n\n';
    if (!ends) await new Promise(() => {});
  }
  return (real: StandInResponse): StandInResponse =>
    real.body ? { ...real, body: events(real.body) } : real;
}

if (import.meta.main) {
  for (const kind of ['external', 'internal'] as const) {
    const port = MCP_SERVER_PORTS[kind];
    const { origin } = await startMcpServer({ port, kind, authOrigin: 'http://127.0.0.1:3000' });
    console.log(`${kind} services on ${origin}`);
  }
}
