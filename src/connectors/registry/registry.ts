import type { SessionManager } from '../../account/index.ts';
import { createBackgroundWork } from '../../common/background-work.ts';
import type { Environment } from '../../common/environment.ts';
import { describeError } from '../../common/errors.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { redact } from '../../common/redact.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import {
  type ConnectorsBridge,
  createConnectorsBridge,
  type ToolCallHandler,
} from '../../harness/index.ts';
import type { MessageOptions, SecretStore } from '../../platform/index.ts';
import type { ConnectorController } from '../mcp/controller.ts';
import { failedToolCall } from '../mcp/tools.ts';
import { defaultDiscovery } from '../oauth/discovery.ts';
import type { ConnectorListEntry } from '../page-api.ts';
import { createPersonalConnectorStore } from '../personal-connectors.ts';
import { type ConnectorEntry, createActiveConnectors } from './active-connectors.ts';
import { type ConnectorDescriptor, usesManagedAccess } from './descriptor.ts';
import { type CatalogLoad, createConnectorDirectory } from './directory.ts';
import { connectorListEntry } from './list-entry.ts';
import { type ConnectorPageOperations, createConnectorPageOperations } from './page-operations.ts';
import { createConnectorPolling, TOOL_POLL_INTERVAL_MS } from './polling.ts';
import { createScopeChanges } from './scope-changes.ts';
import { createSharedParts } from './shared-parts.ts';
import { clearConnectorCredentials } from './sign-out.ts';

type List = readonly ConnectorListEntry[];

/**
 * The reason for applying a list. "session" rebuilds every connector, "poll" updates only what has
 * changed, and "manual" also asks the connectors that have not changed for their tools.
 */
type UpdateReason = 'session' | 'poll' | 'manual';

/**
 * Keeps the connector list of the signed-in user up to date, and runs the server through which the
 * harness calls the tools of all connectors.
 */
export interface ConnectorRegistry extends ConnectorPageOperations {
  readonly bridge: ConnectorsBridge;
  /** Starts the bridge, and loads the list in the background. Rejects if the bridge fails. */
  start(): Promise<void>;
  /** Call after a sign-in. Loads the list for the new user. Never rejects. */
  refresh(): Promise<void>;
  /** Loads the catalog and all tools again. Rejects with a message for the user. */
  refreshFromUi(): Promise<List>;
  /** Stops everything. Gives running token requests a few seconds to finish. */
  stop(): Promise<void>;
  /** Returns "damaged" if the file with the user's own connectors cannot be read. */
  personalStatus(): 'ready' | 'damaged';
  /** Returns true if the list contains the workspace's connectors. */
  directoryKnown(): boolean;
  list(): List;
  /** Call before a sign-out. Empties the list, and rejects if a grant could not be deleted. */
  clearForSignOut(): Promise<void>;
  onSystemResume(): Promise<void>;
  onChanged(listener: (list: List) => void): Unsubscribe;
}

export interface ConnectorRegistryOptions {
  readonly userData: string;
  readonly secretStore: SecretStore;
  /** Default: four minutes. */
  readonly toolPollIntervalMs?: number | undefined;
  /** Language of messages and of the last page in the browser. */
  readonly locale: () => Language;
  readonly openExternal: (url: string) => Promise<void>;
  readonly showMessage: (message: MessageOptions) => Promise<number>;
  readonly copyText: (text: string) => Promise<void>;
  readonly raiseWindow: () => void;
  readonly session: SessionManager;
  readonly environment: Environment;
  /** Called each time the catalog is loaded. */
  readonly getWorkspaceSlug: () => Promise<string | null>;
  readonly logger: Log;
}

/** Time for running token requests when the app quits. A lost response would lose the grant. */
const TOKEN_GRACE_MS = 3000;
/** Time for aborted requests to store and log their outcome. */
const ABORT_GRACE_MS = 500;

export function createConnectorRegistry(options: ConnectorRegistryOptions): ConnectorRegistry {
  const { session, environment, toolPollIntervalMs = TOOL_POLL_INTERVAL_MS } = options;
  const log: Log = (line) => options.logger(redact(line));
  const changed = createSignal<[list: List]>((error) =>
    log(`a listener failed: ${describeError(error)}`),
  );
  const background = createBackgroundWork();
  const { track } = background;
  const noteScopes = createScopeChanges();
  let directoryKnown = false;
  /** Key of the user to whom the list belongs. */
  let listOwner: string | undefined;
  /** The latest refresh after a sign-in. Undefined after a sign-out, so that it is ignored. */
  let sessionRefresh: Promise<void> | undefined;
  let manualRefresh: Promise<List> | undefined;
  let catalogPollFailing = false;
  let stopped = false;

  const callTool: ToolCallHandler = async (name, values, { signal }) => {
    const controller = activeConnectors.ownerOf(name);
    if (!controller) return failedToolCall('Connector tool is unavailable.');
    return track(controller.handleToolCall(name, values, signal));
  };
  const bridge = createConnectorsBridge({ logger: log, onToolCall: callTool });
  const shared = createSharedParts({
    ...options,
    log,
    pollIntervalMs: toolPollIntervalMs,
    onRevocation: emit,
  });
  const personalConnectors = createPersonalConnectorStore(options.userData);
  const directory = createConnectorDirectory({
    session,
    getWorkspaceSlug: options.getWorkspaceSlug,
    appOrigin: environment.auth.appOrigin,
    personalConnectors,
    request: shared.request,
    log,
  });
  const activeConnectors = createActiveConnectors({
    build: shared.createController,
    setTools: bridge.setTools,
    onStatus(controller, before) {
      if (controller.status.kind !== 'unavailable') polls.settle(controller);
      else if (before !== 'unavailable') polls.recover(controller);
      emit();
    },
  });
  const polls = createConnectorPolling({
    intervalMs: toolPollIntervalMs,
    controllers: () => activeConnectors.entries.map(({ controller }) => controller),
    pollCatalog,
    lacksCatalog: () => !directoryKnown && directory.owner !== undefined,
    track,
    log,
  });
  const operations = createConnectorPageOperations({
    activeConnectors,
    directory,
    disconnectChoices: shared.disconnectChoices,
    personalConnectors,
    environment,
    showSignIn: shared.showSignIn,
    track,
    list,
    merge,
    emit,
    log,
  });

  function list(): List {
    return activeConnectors.entries.map((entry) =>
      connectorListEntry(entry, {
        history: activeConnectors.historyOf(entry.connector.id),
        bridgeHealthWarning: bridge.healthWarning,
        isRevokePending: shared.tokenRevoker.isPending,
        preferenceNotSaved: shared.disconnectChoices.notSaved(entry.connector.storageKey),
      }),
    );
  }

  function emit(): void {
    if (!stopped) changed.emit(list());
  }

  /**
   * Makes these connectors the current list and brings each of them up to date in the background.
   * `known` is false if the list lacks the workspace's catalog. Returns one result for each
   * connector, false if its server could not be used.
   */
  function applyList(
    connectors: readonly ConnectorDescriptor[],
    reason: UpdateReason,
    known = true,
  ): readonly Promise<boolean>[] {
    const isRebuild = reason === 'session';
    const isSame = !isRebuild && isSameList(activeConnectors.entries, connectors);
    const wasKnown = directoryKnown;
    directoryKnown = known;
    const rescoped = noteScopes(connectors);
    const before = new Set(activeConnectors.entries.map(({ controller }) => controller));
    if (isRebuild) activeConnectors.replace(connectors);
    else if (isSame) activeConnectors.updateDescriptors(connectors);
    else activeConnectors.merge(connectors);
    if (reason === 'poll' && !isSame) {
      log(`connector catalog poll: the catalog changed; ${connectors.length} service(s) listed`);
    }

    const updates = activeConnectors.entries.map((entry) => {
      const { connector, controller } = entry;
      return before.has(controller)
        ? track(update(controller, reason, rescoped.has(connector.id)))
        : track(coldStart(controller));
    });
    void track(migrateInternalCredentials(connectors));
    if (!isSame) polls.spread();
    if (!isSame || known !== wasKnown) emit();
    return updates;
  }

  /** Updates a connector that stays in the list. */
  async function update(
    controller: ConnectorController,
    reason: UpdateReason,
    rescoped: boolean,
  ): Promise<boolean> {
    const { connectorId, status } = controller;
    const label = reason === 'manual' ? 'connector refresh' : 'connector catalog poll';
    try {
      // The workspace may have given the user access since the last attempt.
      if (status.kind === 'not_granted' || status.kind === 'grant_revoked') {
        await controller.retryAccess();
        return true;
      }
      if (rescoped) {
        log(`${label}: ${connectorId} scopes changed; exchanging a new token and listing tools`);
        return await controller.renewTokenAndRelist();
      }
      return reason !== 'manual' || (await controller.refreshTools());
    } catch (error) {
      log(`${label}: ${connectorId} failed (${describeError(error)})`);
      return false;
    }
  }

  async function coldStart(controller: ConnectorController): Promise<boolean> {
    try {
      await controller.coldStart();
    } catch (error) {
      const reason = `stage=start code=unexpected_error (${describeError(error)})`;
      log(`cold start: connector=${JSON.stringify(controller.connectorId)} ${reason}`);
    }
    return controller.status.kind !== 'unavailable';
  }

  /** Adds or removes connectors of the user's own. A new one waits until the user connects it. */
  function merge(connectors: readonly ConnectorDescriptor[]): void {
    activeConnectors.merge(connectors);
    polls.spread();
    emit();
  }

  /** Empties the list if it belongs to a previous user, who may have left without a sign-out. */
  function leavePreviousOwner(): void {
    const key = directory.owner?.key;
    if (!key || key === listOwner) return;
    listOwner = key;
    if (activeConnectors.entries.length > 0) applyList([], 'session', false);
  }

  /** Loads the catalog. The result is outdated if another list was applied during the request. */
  async function loadCatalog(): Promise<CatalogLoad & { readonly outdated: boolean }> {
    leavePreviousOwner();
    const { generation } = activeConnectors;
    const load = await directory.load();
    return { ...load, outdated: stopped || generation !== activeConnectors.generation };
  }

  function refresh(): Promise<void> {
    const isLatest = () => !stopped && sessionRefresh === running;
    const running: Promise<void> = track(loadForSession(isLatest)).finally(() => {
      if (sessionRefresh === running) sessionRefresh = undefined;
    });
    sessionRefresh = running;
    return running;
  }

  async function loadForSession(isLatest: () => boolean): Promise<void> {
    let load = await loadCatalog();
    // The user has added or removed a connector of their own, which the result may lack.
    while (load.outdated && isLatest()) load = await loadCatalog();
    if (!isLatest()) return;

    if (load.kind === 'ok') {
      applyList(load.connectors, 'session');
    } else {
      log(`connector catalog: ${load.message}; starting with an empty connector list`);
      applyList(directory.personal(), 'session', false);
    }
    void track(shared.tokenRevoker.retryPending('refresh'));
  }

  async function migrateInternalCredentials(
    connectors: readonly ConnectorDescriptor[],
  ): Promise<void> {
    const candidates = connectors.filter(usesManagedAccess).map(({ id, storageKey, mcpUrl }) => ({
      connectorId: id,
      storageKey,
      discovery: defaultDiscovery(mcpUrl),
    }));
    try {
      if (candidates.length > 0) await shared.migration.run(candidates);
    } catch (error) {
      const reason = `code=unexpected_error (${describeError(error)})`;
      log(`managed-access migration: stage=run result=failed ${reason}`);
    }
  }

  async function pollCatalog(): Promise<void> {
    const isRefreshing = () => manualRefresh !== undefined || sessionRefresh !== undefined;
    if (isRefreshing()) return;
    const load = await loadCatalog();
    if (load.kind !== 'ok') {
      if (!catalogPollFailing) {
        log(`connector catalog poll: ${load.message}; keeping the current list`);
      }
      catalogPollFailing = true;
      return;
    }
    if (catalogPollFailing) log('connector catalog poll: the catalog answers again');
    catalogPollFailing = false;
    // A refresh that began during the request will bring a newer list.
    if (!load.outdated && !isRefreshing()) applyList(load.connectors, 'poll');
  }

  async function refreshNow(): Promise<List> {
    // The user may click before the first list has been loaded.
    await sessionRefresh;
    const load = await loadCatalog();
    if (load.kind !== 'ok') {
      throw new Error(`Could not refresh the connector catalog: ${load.message}`);
    }
    if (load.outdated) {
      throw new Error('Connector catalog changed during refresh. Please retry.');
    }
    const updates = await Promise.all(applyList(load.connectors, 'manual'));
    emit();
    if (updates.every(Boolean)) return list();
    throw new Error('Some connectors could not be refreshed. Check their status and retry.');
  }

  return Object.freeze<ConnectorRegistry>({
    bridge,
    async start() {
      await bridge.start();
      void refresh();
    },
    refresh,
    refreshFromUi() {
      manualRefresh ??= track(refreshNow()).finally(() => {
        manualRefresh = undefined;
      });
      return manualRefresh;
    },
    async stop() {
      stopped = true;
      polls.stop();
      activeConnectors.retire();
      shared.tokenRevoker.stop();
      shared.endRequests();
      await background.settled(TOKEN_GRACE_MS);
      shared.endTokenRequests();
      await background.settled(ABORT_GRACE_MS);
      await bridge.stop();
    },
    ...operations,
    personalStatus: () => (directory.personalDamaged ? 'damaged' : 'ready'),
    directoryKnown: () => directoryKnown,
    list,
    async clearForSignOut() {
      sessionRefresh = undefined;
      const { entries } = activeConnectors;
      applyList([], 'session', false);
      await clearConnectorCredentials({ entries, shared, log });
    },
    async onSystemResume() {
      polls.resume();
      await shared.tokenRevoker.retryPending('resume');
    },
    onChanged: changed.subscribe,
  });
}

/** Scopes may differ: they need no new client. */
const COMPARED = ['id', 'name', 'description', 'mcpUrl', 'kind', 'requestTimeoutMs', 'storageKey'];

function isSameList(
  entries: readonly ConnectorEntry[],
  connectors: readonly ConnectorDescriptor[],
): boolean {
  const textOf = (connector: ConnectorDescriptor) => JSON.stringify(connector, COMPARED);
  const before = entries.map(({ connector }) => textOf(connector));
  return before.join('\n') === connectors.map(textOf).join('\n');
}
