import type { LoopbackConnection } from '../../common/loopback.ts';
import type { GatewayBroker } from './broker.ts';
import type { GatewayBrokerConnection } from './connection.ts';
import type { CatalogOutcome } from './model-catalog.ts';
import { type StartGatewayBrokerOptions, startGatewayBroker } from './start-broker.ts';

/** Owns the broker, and knows whether the running harness has the current models. */
export interface ModelGateway {
  /** Returns how the last attempt to get the models ended. Undefined if no broker is running. */
  catalogOutcome(): CatalogOutcome | undefined;
  /** Gets the signed-in user's models. Starts the broker if necessary. Never rejects. */
  refreshCatalog(): Promise<void>;
  /** Undefined unless the broker is running. */
  readonly server: LoopbackConnection | undefined;
  /**
   * Call only to start a harness, because the result is then remembered as that of the running one.
   * Undefined if there are no models.
   */
  gatewayBrokerConnection(): GatewayBrokerConnection | undefined;
  /**
   * Returns true if a harness that starts now would get another connection or other models than the
   * running one.
   */
  harnessNeedsRespawn(): boolean;
  stop(): Promise<void>;
}

export function createModelGateway(options: StartGatewayBrokerOptions): ModelGateway {
  let broker: GatewayBroker | undefined;
  let starting: Promise<GatewayBroker | undefined> | undefined;
  /**
   * The connection of the latest harness, as text. It includes port and token, because the same
   * models are useless to a harness with an old port or token.
   */
  let spawnedConnection: string | undefined;

  const unsubscribe = options.session.subscribe(({ status }) => {
    if (status === 'signed-out') broker?.renewLocalToken();
  });

  function server(): LoopbackConnection | undefined {
    return broker?.info && { port: broker.info.port, token: broker.info.localToken };
  }

  function connection(): GatewayBrokerConnection | undefined {
    const { models = [] } = broker ?? {};
    const listening = server();
    return listening && models.length > 0 ? { ...listening, models } : undefined;
  }

  return Object.freeze<ModelGateway>({
    get server() {
      return server();
    },
    catalogOutcome: () => (broker?.info ? broker.catalogOutcome : undefined),
    async refreshCatalog() {
      if (broker?.info) {
        await broker.refreshModelCatalog();
        return;
      }
      starting ??= startGatewayBroker(options).finally(() => {
        starting = undefined;
      });
      broker = await starting;
    },
    gatewayBrokerConnection() {
      const current = connection();
      spawnedConnection = JSON.stringify(current);
      return current;
    },
    harnessNeedsRespawn: () => JSON.stringify(connection()) !== spawnedConnection,
    async stop() {
      unsubscribe();
      await broker?.stop();
    },
  });
}
