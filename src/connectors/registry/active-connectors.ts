import type { BridgeTool } from '../../harness/index.ts';
import type { ConnectorController, ConnectorStatus } from '../mcp/controller.ts';
import type { ConnectFailure } from '../page-api.ts';
import type { ConnectorDescriptor } from './descriptor.ts';

/** A connector in the list, with its controller. */
export interface ConnectorEntry {
  readonly connector: ConnectorDescriptor;
  readonly controller: ConnectorController;
}

/** Status and failures of a connector that are shown to the user. */
export interface ConnectorHistory {
  readonly status?: ConnectorStatus['kind'] | undefined;
  readonly lastError?: { readonly message: string; readonly at: number } | undefined;
  readonly connectFailure?: ConnectFailure | undefined;
}

/** The connectors in the current list, with their tools and failures. */
export interface ActiveConnectors {
  readonly entries: readonly ConnectorEntry[];
  /** Changes whenever a list is applied, even if it has the same connectors. */
  readonly generation: number;
  /** Throws for an id that is not in the list. */
  find(id: string): ConnectorEntry;
  has(controller: ConnectorController): boolean;
  /** Returns the controller that has published a tool. */
  ownerOf(toolName: string): ConnectorController | undefined;
  historyOf(id: string): ConnectorHistory;
  setConnectFailure(id: string, failure: ConnectFailure | undefined): void;
  /** Retires all controllers, and creates new ones for this list. */
  replace(connectors: readonly ConnectorDescriptor[]): void;
  /** Keeps the controllers of connectors that have not changed. */
  merge(connectors: readonly ConnectorDescriptor[]): void;
  /** Updates the descriptions. The list must have the same connectors in the same order. */
  updateDescriptors(connectors: readonly ConnectorDescriptor[]): void;
  /** Retires all controllers, without any notification. */
  retire(): void;
}

export interface ControllerEvents {
  setTools(tools: readonly BridgeTool[]): void;
  onChanged(): void;
}

export interface ActiveConnectorsOptions {
  readonly build: (connector: ConnectorDescriptor, events: ControllerEvents) => ConnectorController;
  /** Receives the tools of all connectors. */
  readonly setTools: (tools: readonly BridgeTool[]) => void;
  /** Called when a controller has set its status. `before` is the previous one. */
  readonly onStatus: (
    controller: ConnectorController,
    before: ConnectorStatus['kind'] | undefined,
  ) => void;
}

export function createActiveConnectors({
  build,
  setTools,
  onStatus,
}: ActiveConnectorsOptions): ActiveConnectors {
  let entries: readonly ConnectorEntry[] = [];
  let generation = 0;
  /** Tools by connector id. */
  const tools = new Map<string, readonly BridgeTool[]>();
  const histories = new Map<string, ConnectorHistory>();
  /** The tools that the agent sees, by name, with the id of their connector. */
  let published = new Map<string, { readonly id: string; readonly tool: BridgeTool }>();

  const historyOf = (id: string): ConnectorHistory => histories.get(id) ?? {};

  /** Publishes the tools. If two have the same name, only the first is published. */
  function pushTools(): void {
    published = new Map();
    for (const [id, list] of tools) {
      for (const tool of list)
        if (!published.has(tool.name)) published.set(tool.name, { id, tool });
    }
    setTools([...published.values()].map(({ tool }) => tool));
  }

  function createEntry(connector: ConnectorDescriptor): ConnectorEntry {
    const { id } = connector;
    const controller: ConnectorController = build(connector, {
      setTools(list) {
        tools.set(id, list);
        pushTools();
      },
      onChanged() {
        const before = historyOf(id);
        histories.set(id, historyAfter(before, controller.status));
        onStatus(controller, before.status);
      },
    });
    return { connector, controller };
  }

  function retire(): void {
    for (const { controller } of entries) controller.retire();
    entries = [];
  }

  return Object.freeze<ActiveConnectors>({
    get entries() {
      return entries;
    },
    get generation() {
      return generation;
    },
    find(id) {
      const entry = entries.find(({ connector }) => connector.id === id);
      if (!entry) throw new Error(`Unknown connector: ${id}`);
      return entry;
    },
    has: (controller) => entries.some((entry) => entry.controller === controller),
    ownerOf(toolName) {
      const publisher = published.get(toolName)?.id;
      return entries.find(({ connector: { id } }) =>
        publisher === undefined ? toolName.startsWith(`${id}_`) : id === publisher,
      )?.controller;
    },
    historyOf,
    setConnectFailure(id, connectFailure) {
      histories.set(id, { ...historyOf(id), connectFailure });
    },
    replace(connectors) {
      generation += 1;
      retire();
      tools.clear();
      histories.clear();
      pushTools();
      entries = connectors.map(createEntry);
    },
    merge(connectors) {
      generation += 1;
      const before = new Map(entries.map((entry) => [entry.connector.id, entry]));
      const kept = new Set<ConnectorController>();
      entries = connectors.map((connector) => {
        const old = before.get(connector.id);
        if (!old || !isSameService(old.connector, connector)) return createEntry(connector);
        kept.add(old.controller);
        return { ...old, connector };
      });
      const ids = new Set(connectors.map(({ id }) => id));
      for (const [id, { controller }] of before) {
        if (!ids.has(id)) histories.delete(id);
        if (kept.has(controller)) continue;
        // Tells a user who is authorizing the app in the browser that the attempt has ended.
        if (ids.has(id) && controller.status.kind === 'connecting') {
          histories.set(id, { ...historyOf(id), connectFailure: 'cancelled' });
        }
        controller.retire();
        tools.delete(id);
      }
      pushTools();
    },
    updateDescriptors(connectors) {
      generation += 1;
      entries = entries.map((entry, position) => ({
        ...entry,
        connector: connectors[position] ?? entry.connector,
      }));
    },
    retire,
  });
}

/** Returns false if a change needs a new controller. */
function isSameService(one: ConnectorDescriptor, other: ConnectorDescriptor): boolean {
  return (['mcpUrl', 'storageKey', 'requestTimeoutMs', 'kind'] as const).every(
    (member) => one[member] === other[member],
  );
}

function historyAfter(before: ConnectorHistory, status: ConnectorStatus): ConnectorHistory {
  return {
    status: status.kind,
    lastError: lastErrorAfter(before, status),
    connectFailure:
      status.kind === 'not_connected' ? (status.reason ?? before.connectFailure) : undefined,
  };
}

function lastErrorAfter(
  before: ConnectorHistory,
  status: ConnectorStatus,
): ConnectorHistory['lastError'] {
  switch (status.kind) {
    case 'unavailable':
      return { message: status.message, at: status.since };
    case 'needs_reconnect':
      return before.status === status.kind
        ? before.lastError
        : { message: status.message, at: Date.now() };
    case 'connecting':
      return before.lastError;
    default:
      return undefined;
  }
}
