import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { isLoopbackAddress, reserveLoopbackPort } from '../../common/loopback.ts';
import type { ModelProfile } from './connection.ts';
import { type BrokerErrorCode, sendBrokerError } from './failures.ts';
import {
  type CatalogOptions,
  type CatalogOutcome,
  type ModelCatalog,
  pullModelCatalog,
} from './model-catalog.ts';
import { forward, type RelayOptions } from './relay.ts';
import { ROUTES } from './routes.ts';

/**
 * The harness's only way to the model gateway: a relay on this machine that puts the person's access
 * token in the place of its own local one. The harness never holds the person's.
 */
export interface GatewayBroker {
  /** Absent unless the relay runs. */
  readonly info: GatewayBrokerInfo | undefined;
  /** As of the last pull that finished. */
  readonly models: readonly ModelProfile[];
  readonly catalogOutcome: CatalogOutcome;
  /** Answers the new models. Never fails; without an answer there are none. */
  refreshModelCatalog(): Promise<readonly ModelProfile[]>;
  /**
   * For the end of a session: who has the old token, or a request under way, served somebody who is
   * gone, and must not go on in the name of the next person.
   */
  renewLocalToken(): void;
  /** Rejects when the relay cannot listen. */
  start(): Promise<GatewayBrokerInfo>;
  /** Ends every request that is under way. */
  stop(): Promise<void>;
}

export interface GatewayBrokerInfo {
  readonly port: number;
  readonly usedPreferredPort: boolean;
  /** New at every start, and whenever a session ends. */
  readonly localToken: string;
  readonly baseUrl: string;
}

export interface GatewayBrokerOptions extends RelayOptions, CatalogOptions {
  readonly preferredPort: number;
}

/**
 * Idle connections stay open for this long after the time that their callers are told. A busy caller
 * would else send its next request into one that has just closed, and lose it.
 */
const KEEP_ALIVE_BUFFER_MS = 30_000;

const NOT_PULLED: ModelCatalog = { outcome: { kind: 'not-pulled' }, models: [] };

export function createGatewayBroker(options: GatewayBrokerOptions): GatewayBroker {
  const { preferredPort, locale, log } = options;
  let server: Server | undefined;
  let info: GatewayBrokerInfo | undefined;
  let starting: Promise<GatewayBrokerInfo> | undefined;
  let catalog = NOT_PULLED;

  async function startUp(): Promise<GatewayBrokerInfo> {
    const { port, usedPreferredPort } = await reserveLoopbackPort(preferredPort);
    const created = createServer({ keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS }, answer).listen(
      port,
      '127.0.0.1',
    );
    await once(created, 'listening');
    created.on('error', ({ message }) => log(`[broker] socket error while serving (${message})`));
    server = created;
    const baseUrl = `http://127.0.0.1:${port}/v1`;
    info = { port, usedPreferredPort, localToken: createLocalToken(), baseUrl };
    log(
      usedPreferredPort
        ? `[broker] listening on ${baseUrl}`
        : `[broker] preferred port ${preferredPort} is unavailable; listening on ${port} instead. Harness reads the port from RAVK_GATEWAY_BROKER_PORT at spawn time.`,
    );
    return info;
  }

  function answer(request: IncomingMessage, response: ServerResponse): void {
    handleRequest(request, response).catch((error) => {
      const name = error instanceof Error ? error.name : typeof error;
      log(`[broker] failed to handle a request (${name})`);
      if (response.headersSent) response.destroy();
      else sendBrokerError(response, 'internal_error', locale());
    });
  }

  async function handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refuse = (code: BrokerErrorCode, detail?: string) =>
      sendBrokerError(response, code, locale(), detail);
    const { method, url = '', headers, socket } = request;

    if (!isLoopbackAddress(socket.remoteAddress)) return refuse('forbidden_address');
    if (!info) return refuse('broker_not_running');
    if (!bearerMatches(headers.authorization, info.localToken)) {
      return refuse('invalid_broker_token');
    }
    const path = url.replace(/\?.*/s, '');
    const route = ROUTES.get(`${method} ${path}`);
    if (!route) return refuse('unknown_route', `${method} ${path}`);
    await forward(options, { request, response, path, query: url.slice(path.length), route });
  }

  return Object.freeze<GatewayBroker>({
    get info() {
      return info;
    },
    get models() {
      return catalog.models;
    },
    get catalogOutcome() {
      return catalog.outcome;
    },
    async refreshModelCatalog() {
      catalog = await pullModelCatalog(options);
      return catalog.models;
    },
    renewLocalToken() {
      if (info) info = { ...info, localToken: createLocalToken() };
      server?.closeAllConnections();
    },
    async start() {
      if (info) return info;
      starting ??= startUp().finally(() => {
        starting = undefined;
      });
      return starting;
    },
    async stop() {
      await starting?.catch(() => {});
      const stopped = server;
      server = undefined;
      info = undefined;
      catalog = NOT_PULLED;
      if (!stopped) return;
      const closed = once(stopped, 'close');
      stopped.close();
      stopped.closeAllConnections();
      await closed;
    },
  });
}

function createLocalToken(): string {
  return randomBytes(24).toString('base64url');
}

function bearerMatches(header: string | undefined, token: string): boolean {
  const presented = Buffer.from(/^Bearer[ \t]+(.+)$/i.exec(header?.trim() ?? '')?.[1] ?? '');
  const expected = Buffer.from(token);
  return presented.length === expected.length && timingSafeEqual(presented, expected);
}
