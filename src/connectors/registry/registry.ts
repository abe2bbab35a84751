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
import type { SecretStore } from '../../platform/index.ts';
import type { ConnectorListEntry } from '../channels.ts';
import type { ConnectorController } from '../mcp/controller.ts';
import { failedToolCall } from '../mcp/tools.ts';
import { defaultDiscovery } from '../oauth/discovery.ts';
import { createPersonalConnectorStore } from '../personal-connectors.ts';
import { type ConnectorEntry, createActiveConnectors } from './active-connectors.ts';
import { type ConnectorDescriptor, usesManagedAccess } from './descriptor.ts';
import { type CatalogLoad, createConnectorDirectory } from './directory.ts';
import { connectorListEntry } from './list-entry.ts';
import { type ConnectorPageOperations, createConnectorPageOperations } from './page-operations.ts';
import { createConnectorPolling, TOOL_POLL_INTERVAL_MS } from './polling.ts';
import { createScopeChanges } from './scope-changes.ts';
import { createConnectorServices } from './services.ts';
import { clearConnectorCredentials } from './sign-out.ts';

type List = readonly ConnectorListEntry[];

/**
 * The connectors of whoever is signed in: their list, kept fresh, and the one server through which the
 * harness reaches the tools of them all.
 */
export interface ConnectorRegistry extends ConnectorPageOperations {
  readonly bridge: ConnectorsBridge;
  /** Settles when the harness can be told of the bridge; the list follows. Rejects when it cannot listen. */
  start(): Promise<void>;
  /** For somebody who has just signed in. Never fails. */
  refresh(): Promise<void>;
  /** Reads the catalog and asks every connector again. Rejects with what the person should read. */
  refreshFromUi(): Promise<List>;
  /** Waits for what has to be written, for a few seconds at most. */
  stop(): Promise<void>;
  /** "damaged": the person's own connectors cannot be read. */
  personalStatus(): 'ready' | 'damaged';
  /** Whether the list holds what the workspace offers. */
  directoryKnown(): boolean;
  list(): List;
  /** Before the session ends. Rejects when something could not be forgotten; the list is empty all the same. */
  clearForSignOut(): Promise<void>;
  onSystemResume(): Promise<void>;
  onChanged(listener: (list: List) => void): Unsubscribe;
}

export interface ConnectorRegistryOptions {
  readonly userData: string;
  readonly secretStore: SecretStore;
  /** Absent: four minutes. */
  readonly toolPollIntervalMs?: number | undefined;
  /** Of the page on which the browser ends after an authorization. */
  readonly locale: () => Language;
  readonly openExternal: (url: string) => Promise<void>;
  readonly session: SessionManager;
  readonly environment: Environment;
  /** Asked at each reading of the catalog. */
  readonly getWorkspaceSlug: () => Promise<string | null>;
  readonly logger: Log;
}

/** For tokens that are being renewed while the app quits: the server may have spent the old one. */
const TOKEN_GRACE_MS = 3000;
/** For what was cut off to note so. */
const LAST_WORD_MS = 500;

export function createConnectorRegistry(options: ConnectorRegistryOptions): ConnectorRegistry {
  const { session, environment, toolPollIntervalMs = TOOL_POLL_INTERVAL_MS } = options;
  const log: Log = (line) => options.logger(redact(line));
  const changed = createSignal<[list: List]>((error) =>
    log(`a listener failed: ${describeError(error)}`),
  );
  const background = createBackgroundWork();
  const { track } = background;
  const scopes = createScopeChanges();
  let directoryKnown = false;
  /** Whose the list is. */
  let listOwner: string | undefined;
  /** Counts the sign-ins and sign-outs, which have the last word on the list. */
  let sessions = 0;
  let sessionRefresh: Promise<void> | undefined;
  let manualRefresh: Promise<List> | undefined;
  let catalogPollFailing = false;
  let stopped = false;

  const callTool: ToolCallHandler = async (name, values) => {
    const controller = activeConnectors.ownerOf(name);
    if (!controller) return failedToolCall('Connector tool is unavailable.');
    return track(controller.handleToolCall(name, values));
  };
  const bridge = createConnectorsBridge({ logger: log, onToolCall: callTool });
  const services = createConnectorServices({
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
    request: services.request,
    log,
  });
  const activeConnectors = createActiveConnectors({
    build: services.createController,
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
    disconnectChoices: services.disconnectChoices,
    personalConnectors,
    environment,
    showSignIn: services.showSignIn,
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
        isRevokePending: services.tokenRevoker.isPending,
        preferenceNotSaved: services.disconnectChoices.notSaved(entry.connector.storageKey),
      }),
    );
  }

  function emit(): void {
    if (!stopped) changed.emit(list());
  }

  function replaceEntries(connectors: readonly ConnectorDescriptor[], known: boolean): void {
    directoryKnown = known;
    scopes.reset(connectors);
    activeConnectors.replace(connectors);
    for (const entry of activeConnectors.entries) void coldStart(entry);
    polls.spread();
    emit();
  }

  function merge(connectors: readonly ConnectorDescriptor[]): ReadonlySet<ConnectorController> {
    const kept = activeConnectors.merge(connectors);
    polls.spread();
    emit();
    return kept;
  }

  /** Never fails. */
  function coldStart({ connector, controller }: ConnectorEntry): Promise<void> {
    const failed = (error: unknown) => {
      const reason = `stage=start code=unexpected_error (${describeError(error)})`;
      log(`cold start: connector=${JSON.stringify(connector.id)} ${reason}`);
    };
    return track(controller.coldStart().catch(failed));
  }

  /** Nobody uses the connectors of whoever was signed in before, not even until the catalog is read. */
  function leaveFormerOwner(): void {
    const key = directory.owner?.key;
    if (!key || key === listOwner) return;
    listOwner = key;
    if (activeConnectors.entries.length > 0) replaceEntries([], false);
  }

  function refresh(): Promise<void> {
    const running = track(loadForSession()).finally(() => {
      if (sessionRefresh === running) sessionRefresh = undefined;
    });
    sessionRefresh = running;
    return running;
  }

  async function loadForSession(): Promise<void> {
    sessions += 1;
    const mine = sessions;
    leaveFormerOwner();
    let load: CatalogLoad;
    let generation: number;
    do {
      generation = activeConnectors.generation;
      load = await directory.load();
      if (stopped || mine !== sessions) return;
      // A personal connector was added or removed meanwhile, and the load may not know of it.
    } while (generation !== activeConnectors.generation);

    if (load.kind === 'ok') {
      replaceEntries(load.connectors, true);
    } else {
      log(`connector catalog: ${load.message}; starting with an empty connector list`);
      replaceEntries(directory.personal(), false);
    }
    void track(services.tokenRevoker.retryPending('refresh'));
    if (load.kind === 'ok') void track(migrateInternalCredentials(load.connectors));
  }

  /** For a list that goes on. Answers the ids of the services whose scopes have changed. */
  function learnCatalog(connectors: readonly ConnectorDescriptor[]): ReadonlySet<string> {
    directoryKnown = true;
    void track(migrateInternalCredentials(connectors));
    return scopes.note(connectors);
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
      if (candidates.length > 0) await services.migration.run(candidates);
    } catch (error) {
      const reason = `code=unexpected_error (${describeError(error)})`;
      log(`managed-access migration: stage=run result=failed ${reason}`);
    }
  }

  async function pollCatalog(): Promise<void> {
    if (manualRefresh || sessionRefresh) return;
    leaveFormerOwner();
    const { generation } = activeConnectors;
    const load = await directory.load();
    if (load.kind !== 'ok') {
      if (!catalogPollFailing) {
        log(`connector catalog poll: ${load.message}; keeping the current list`);
      }
      catalogPollFailing = true;
      return;
    }
    if (catalogPollFailing) log('connector catalog poll: the catalog answers again');
    catalogPollFailing = false;
    if (stopped || manualRefresh || generation !== activeConnectors.generation) return;

    const { connectors } = load;
    const wasKnown = directoryKnown;
    const rescoped = learnCatalog(connectors);
    let kept: ReadonlySet<ConnectorController> | undefined;
    if (isSameList(activeConnectors.entries, connectors)) {
      activeConnectors.describe(connectors);
      if (!wasKnown) emit();
    } else {
      kept = merge(connectors);
      const { length } = activeConnectors.entries;
      log(`connector catalog poll: the catalog changed; ${length} service(s) listed`);
    }
    for (const entry of activeConnectors.entries) {
      const { connector, controller } = entry;
      if (kept && !kept.has(controller)) {
        void coldStart(entry);
        continue;
      }
      if (rescoped.has(connector.id)) {
        log(`connector catalog poll: ${describeRescoped(connector.id)}`);
        void track(controller.renewTokenAndRelist());
      }
      // The workspace may have opened the service to the person meanwhile.
      if (isRefused(controller)) void track(controller.retryAccess());
    }
  }

  async function refreshNow(): Promise<List> {
    // Somebody who is quicker than the list after a start has done nothing wrong.
    await sessionRefresh;
    leaveFormerOwner();
    const { generation } = activeConnectors;
    const load = await directory.load();
    if (load.kind !== 'ok') {
      throw new Error(`Could not refresh the connector catalog: ${load.message}`);
    }
    if (stopped || generation !== activeConnectors.generation) {
      throw new Error('Connector catalog changed during refresh. Please retry.');
    }
    const rescoped = learnCatalog(load.connectors);
    const kept = merge(load.connectors);
    const checks = activeConnectors.entries.map((entry) =>
      recheck(entry, kept.has(entry.controller), rescoped.has(entry.connector.id)),
    );
    const done = await Promise.all(checks);
    emit();
    if (done.every(Boolean)) return list();
    throw new Error('Some connectors could not be refreshed. Check their status and retry.');
  }

  /** Whether the connector is as its server wants it. */
  async function recheck(
    entry: ConnectorEntry,
    kept: boolean,
    rescoped: boolean,
  ): Promise<boolean> {
    const { connector, controller } = entry;
    try {
      if (!kept) {
        await coldStart(entry);
        return controller.status.kind !== 'unavailable';
      }
      if (isRefused(controller)) {
        await controller.retryAccess();
        return true;
      }
      if (!rescoped) return await controller.refreshTools();
      log(`connector refresh: ${describeRescoped(connector.id)}`);
      return await controller.renewTokenAndRelist();
    } catch (error) {
      log(`connector refresh: ${connector.id} failed (${describeError(error)})`);
      return false;
    }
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
      services.tokenRevoker.stop();
      services.endRequests();
      await background.settled(TOKEN_GRACE_MS);
      services.endTokenRequests();
      await background.settled(LAST_WORD_MS);
      await bridge.stop();
    },
    ...operations,
    personalStatus: () => (directory.personalDamaged ? 'damaged' : 'ready'),
    directoryKnown: () => directoryKnown,
    list,
    async clearForSignOut() {
      sessions += 1;
      const { entries } = activeConnectors;
      replaceEntries([], false);
      await clearConnectorCredentials({ entries, services, log });
    },
    async onSystemResume() {
      polls.resume();
      await services.tokenRevoker.retryPending('resume');
    },
    onChanged: changed.subscribe,
  });
}

function isRefused({ status }: ConnectorController): boolean {
  return status.kind === 'not_granted' || status.kind === 'grant_revoked';
}

function describeRescoped(id: string): string {
  return `${id} scopes changed; exchanging a new token and listing tools`;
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
