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
 * Local relay between the harness and the model gateway. Replaces the relay's own token in each
 * request with the user's access token, which the harness never gets.
 */
export interface GatewayBroker {
  /** Undefined unless the relay is running. */
  readonly info: GatewayBrokerInfo | undefined;
  /** Models from the last completed refresh. */
  readonly models: readonly ModelProfile[];
  readonly catalogOutcome: CatalogOutcome;
  /** Requests the models again. Returns an empty list if that fails, and never rejects. */
  refreshModelCatalog(): Promise<readonly ModelProfile[]>;
  /**
   * Call when a session ends. Also closes all connections: requests with the old token belong to
   * the former user, and must not continue in the name of the next one.
   */
  renewLocalToken(): void;
  /** Rejects if the relay cannot listen. */
  start(): Promise<GatewayBrokerInfo>;
  /** Ends all running requests. */
  stop(): Promise<void>;
}

export interface GatewayBrokerInfo {
  readonly port: number;
  readonly usedPreferredPort: boolean;
  /** Changes at every start, and whenever a session ends. */
  readonly localToken: string;
  readonly baseUrl: string;
}

export interface GatewayBrokerOptions extends RelayOptions, CatalogOptions {
  readonly preferredPort: number;
  /** Called when the gateway has responded to a request that may cost credits. */
  readonly onBilledRequestEnd: () => void;
}

const NOT_PULLED: ModelCatalog = { outcome: { kind: 'not-pulled' }, models: [] };

export function createGatewayBroker(options: GatewayBrokerOptions): GatewayBroker {
  const { preferredPort, locale, log } = options;
  let catalog = NOT_PULLED;
  let latestRefresh: Promise<ModelCatalog> | undefined;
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

    const reason = refusalOfCaller(request, info?.localToken);
    if (reason === 'not-local') return refuse('forbidden_address');
    if (reason) return refuse(info ? 'invalid_broker_token' : 'broker_not_running');
    const path = url.replace(/\?.*/s, '');
    const route = GATEWAY_ROUTES.get(`${method} ${path}`);
    if (!route) return refuse('unknown_route', `${method} ${path}`);
    const query = url.slice(path.length);
    const hasResponse = await forward(options, { request, response, path, query, route });
    if (hasResponse && route.billed) options.onBilledRequestEnd();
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
      const refresh = fetchModelCatalog(options);
      latestRefresh = refresh;
      const result = await refresh;
      // An earlier refresh that took longer may belong to a former user.
      if (latestRefresh === refresh) catalog = result;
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
