import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { reserveLoopbackPort } from '../../common/loopback.ts';
import { createLoopbackServer, refusalOfCaller } from '../../common/loopback-server.ts';
import type { ModelProfile } from './connection.ts';
import { type BrokerErrorCode, sendBrokerError } from './failures.ts';
import {
  type CatalogOptions,
  type CatalogOutcome,
  fetchModelCatalog,
  type ModelCatalog,
} from './model-catalog.ts';
import { forward, type RelayOptions } from './relay.ts';
import { GATEWAY_ROUTES } from './routes.ts';

/**
 * The harness's only way to the model gateway: a relay on this machine that puts the person's access
 * token in the place of its own local one. The harness never holds the person's.
 */
export interface GatewayBroker {
  /** Absent unless the relay runs. */
  readonly info: GatewayBrokerInfo | undefined;
  /** As of the last pull that began, once it has finished. */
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
  /** The gateway has answered a request that may cost credits. */
  readonly onBilledRequestEnd: () => void;
}

const NOT_PULLED: ModelCatalog = { outcome: { kind: 'not-pulled' }, models: [] };

export function createGatewayBroker(options: GatewayBrokerOptions): GatewayBroker {
  const { preferredPort, locale, log } = options;
  let catalog = NOT_PULLED;
  let latestPull: Promise<ModelCatalog> | undefined;
  let reserved = { port: 0, usedPreferredPort: false };

  const server = createLoopbackServer<GatewayBrokerInfo>({
    port: () => reserved.port,
    opened(port) {
      const { usedPreferredPort } = reserved;
      const baseUrl = `http://127.0.0.1:${port}/v1`;
      log(
        usedPreferredPort
          ? `[broker] listening on ${baseUrl}`
          : `[broker] preferred port ${preferredPort} is unavailable; listening on ${port} instead. Harness reads the port from RAVK_GATEWAY_BROKER_PORT at spawn time.`,
      );
      return { port, usedPreferredPort, localToken: createLocalToken(), baseUrl };
    },
    closing() {
      catalog = NOT_PULLED;
    },
    handleRequest,
    handleError(error, response) {
      const name = error instanceof Error ? error.name : typeof error;
      log(`[broker] failed to handle a request (${name})`);
      sendBrokerError(response, 'internal_error', locale());
    },
    log: (line) => log(`[broker] ${line}`),
  });

  async function handleRequest(
    request: IncomingMessage,
    response: ServerResponse,
    info: GatewayBrokerInfo | undefined,
  ): Promise<void> {
    const refuse = (code: BrokerErrorCode, detail?: string) =>
      sendBrokerError(response, code, locale(), detail);
    const { method, url = '' } = request;

    const refusal = refusalOfCaller(request, info?.localToken);
    if (refusal === 'not-local') return refuse('forbidden_address');
    if (refusal) return refuse(info ? 'invalid_broker_token' : 'broker_not_running');
    const path = url.replace(/\?.*/s, '');
    const route = GATEWAY_ROUTES.get(`${method} ${path}`);
    if (!route) return refuse('unknown_route', `${method} ${path}`);
    const query = url.slice(path.length);
    const answered = await forward(options, { request, response, path, query, route });
    if (answered && route.billed) options.onBilledRequestEnd();
  }

  return Object.freeze<GatewayBroker>({
    get info() {
      return server.info;
    },
    get models() {
      return catalog.models;
    },
    get catalogOutcome() {
      return catalog.outcome;
    },
    async refreshModelCatalog() {
      const pull = fetchModelCatalog(options);
      latestPull = pull;
      const pulled = await pull;
      // An earlier one that took longer may have asked for somebody who is gone.
      if (latestPull === pull) catalog = pulled;
      return catalog.models;
    },
    renewLocalToken() {
      if (server.info) server.renew({ ...server.info, localToken: createLocalToken() });
    },
    async start() {
      if (!server.info) reserved = await reserveLoopbackPort(preferredPort);
      return server.start();
    },
    stop: server.stop,
  });
}

function createLocalToken(): string {
  return randomBytes(24).toString('base64url');
}
