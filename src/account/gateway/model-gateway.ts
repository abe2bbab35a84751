import type { LoopbackConnection } from '../../common/loopback.ts';
import type { GatewayBroker } from './broker.ts';
import type { GatewayBrokerConnection } from './connection.ts';
import type { CatalogOutcome } from './model-catalog.ts';
import { type StartGatewayBrokerOptions, startGatewayBroker } from './start-broker.ts';

/** The app's one broker, and the one answer to whether the running harness has what it offers. */
export interface ModelGateway {
  /** How the latest attempt to get the models ended; nothing while no broker runs. */
  catalogOutcome(): CatalogOutcome | undefined;
  /** Asks for the models of whoever is signed in. Starts the broker unless it runs. Never fails. */
  refreshCatalog(): Promise<void>;
  /** Where the broker listens, while it runs. */
  readonly server: LoopbackConnection | undefined;
  /**
   * For a harness that starts now, and for nobody else: the running one counts as having it. Nothing when
   * it could not use any model.
   */
  gatewayBrokerConnection(): GatewayBrokerConnection | undefined;
  /** A harness that starts now would get something else than the latest one has got. */
  harnessNeedsRespawn(): boolean;
  stop(): Promise<void>;
}

export function createModelGateway(options: StartGatewayBrokerOptions): ModelGateway {
  let broker: GatewayBroker | undefined;
  let starting: Promise<GatewayBroker | undefined> | undefined;
  /**
   * What the latest harness got, as text. With the port and the token: to a harness that has others,
   * the same models are of no use.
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
