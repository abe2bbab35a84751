import type { BackgroundWork } from '../../common/background-work.ts';
import type { Environment } from '../../common/environment.ts';
import type { Log } from '../../common/log.ts';
import type { ConnectorController } from '../mcp/controller.ts';
import type { ConnectFailure, ConnectorListEntry } from '../page-api.ts';
import { type PersonalConnectorStore, parsePersonalConnector } from '../personal-connectors.ts';
import type { ActiveConnectors } from './active-connectors.ts';
import { connectResultFailureOf } from './connect-failure.ts';
import {
  type ConnectorDescriptor,
  connectorFromPersonal,
  usesManagedAccess,
} from './descriptor.ts';
import { type ConnectorDirectory, type PersonalOwner, urlOrigin } from './directory.ts';
import type { DisconnectChoices } from './disconnect-choices.ts';

type List = readonly ConnectorListEntry[];

/**
 * Actions of the user on single connectors. Each returns the new list, and rejects with a message
 * for the user.
 */
export interface ConnectorPageOperations {
  /** Connects. A call during a running connect opens its page again, and returns its result. */
  connect(id: string): Promise<List>;
  /** Revokes the old grant, then connects. */
  reconnect(id: string): Promise<List>;
  cancelConnect(id: string): Promise<List>;
  disconnect(id: string): Promise<List>;
  /** Lists the tools of an unavailable connector again, with the existing grant. */
  retry(id: string): Promise<List>;
  /** Adds a connector after validating the input from the page. Does not connect it. */
  addPersonal(input: unknown): Promise<List>;
  removePersonal(id: string): Promise<List>;
}

export interface ConnectorPageOperationsOptions {
  readonly activeConnectors: ActiveConnectors;
  readonly directory: ConnectorDirectory;
  readonly disconnectChoices: DisconnectChoices;
  readonly personalConnectors: PersonalConnectorStore;
  readonly environment: Environment;
  /** Opens the sign-in page of a running connect again. */
  readonly showSignIn: (storageKey: string) => void;
  readonly track: BackgroundWork['track'];
  readonly list: () => List;
  readonly merge: (connectors: readonly ConnectorDescriptor[]) => void;
  readonly emit: () => void;
  readonly log: Log;
}

const UNKNOWN_PERSONAL = 'Unknown personal connector.';

export function createConnectorPageOperations(
  options: ConnectorPageOperationsOptions,
): ConnectorPageOperations {
  const { activeConnectors, directory, disconnectChoices, personalConnectors, environment } =
    options;
  const { showSignIn, track, list, merge, emit, log } = options;
  /** Running connects and reconnects. Cancelled ones are removed, and their results are ignored. */
  const connecting = new Map<ConnectorController, Promise<List>>();
  const retries = new Map<ConnectorController, Promise<List>>();

  function requireOwner(): PersonalOwner {
    const { owner } = directory;
    if (!owner) throw new Error('Sign in before managing personal connectors.');
    return owner;
  }

  function requireStored(id: string): PersonalOwner {
    const owner = requireOwner();
    if (personalConnectors.list(owner.key).some((row) => row.id === id)) return owner;
    throw new Error(UNKNOWN_PERSONAL);
  }

  /** Throws if the URL belongs to the app's servers or to a service of the workspace. */
  function assertExternalUrl(url: string): void {
    const { authOrigin, appOrigin } = environment.auth;
    const services = activeConnectors.entries.filter(
      ({ connector }) => connector.kind === 'internal',
    );
    const ours = [authOrigin, appOrigin, ...services.map(({ connector }) => connector.mcpUrl)];
    if (ours.map(urlOrigin).includes(urlOrigin(url))) {
      throw new Error('Use the workspace directory for internal services.');
    }
  }

  async function connectOnce(id: string, reconnect: boolean): Promise<List> {
    const { connector, controller } = activeConnectors.find(id);
    if (connector.personal) {
      requireStored(id);
      assertExternalUrl(connector.mcpUrl);
    }
    const running = connecting.get(controller);
    if (running) {
      showSignIn(connector.storageKey);
      return running;
    }
    const isManaged = usesManagedAccess(connector);
    // A double click may arrive after the connect has ended. It must not open the browser again.
    if (!isManaged && !reconnect && controller.status.kind === 'connected') return list();

    const isLive = () => connecting.get(controller) === promise && activeConnectors.has(controller);
    async function run(): Promise<List> {
      if (reconnect) await controller.disconnect({ awaitServerRevoke: true });
      if (!isLive()) return list();
      if (isManaged) disconnectChoices.save(connector, false);
      activeConnectors.setConnectFailure(id, undefined);
      let failure: ConnectFailure | undefined = 'failed';
      try {
        failure = connectResultFailureOf(await controller.connect());
      } finally {
        if (isLive()) {
          activeConnectors.setConnectFailure(id, failure);
          emit();
        }
      }
      return list();
    }
    const { promise, resolve, reject } = Promise.withResolvers<List>();
    connecting.set(controller, promise);
    track(run())
      .finally(() => {
        if (connecting.get(controller) === promise) connecting.delete(controller);
      })
      .then(resolve, reject);
    return promise;
  }

  async function disconnect(id: string): Promise<List> {
    const { connector, controller } = activeConnectors.find(id);
    if (usesManagedAccess(connector)) disconnectChoices.save(connector, true);
    connecting.delete(controller);
    await controller.disconnect();
    if (activeConnectors.has(controller)) {
      activeConnectors.setConnectFailure(id, undefined);
      emit();
    }
    return list();
  }

  async function retryOnce(controller: ConnectorController): Promise<List> {
    log(`connector retry: ${controller.connectorId}`);
    await controller.refreshTools();
    emit();
    return list();
  }

  return Object.freeze<ConnectorPageOperations>({
    connect: (id) => connectOnce(id, false),
    reconnect: (id) => connectOnce(id, true),
    async cancelConnect(id) {
      const { controller } = activeConnectors.find(id);
      const wasConnecting = controller.status.kind === 'connecting' || connecting.has(controller);
      connecting.delete(controller);
      await controller.cancelConnect();
      if (wasConnecting && activeConnectors.has(controller)) {
        activeConnectors.setConnectFailure(id, 'cancelled');
        emit();
      }
      return list();
    },
    disconnect,
    async retry(id) {
      const { controller } = activeConnectors.find(id);
      const running = retries.get(controller);
      if (running) return running;
      if (connecting.has(controller) || controller.status.kind !== 'unavailable') return list();
      const result = retryOnce(controller).finally(() => retries.delete(controller));
      retries.set(controller, result);
      return result;
    },
    async addPersonal(input) {
      const owner = requireOwner();
      assertExternalUrl(parsePersonalConnector(input).mcpUrl);
      const row = personalConnectors.add(owner.key, input);
      const connectors = activeConnectors.entries.map(({ connector }) => connector);
      merge([...connectors, connectorFromPersonal(row, owner)]);
      return list();
    },
    async removePersonal(id) {
      const owner = requireStored(id);
      await disconnect(id);
      personalConnectors.remove(owner.key, id);
      const connectors = activeConnectors.entries.map(({ connector }) => connector);
      merge(connectors.filter((connector) => connector.id !== id));
      return list();
    },
  });
}
