import type { BridgeTool } from '../../harness/index.ts';
import type { ConnectFailure } from '../channels.ts';
import type { ConnectorController, ConnectorStatus } from '../mcp/controller.ts';
import type { ConnectorDescriptor } from './descriptor.ts';

/** One connector of the list, and its client. */
export interface ConnectorEntry {
  readonly connector: ConnectorDescriptor;
  readonly controller: ConnectorController;
}

/** What has happened to a connector, as far as the person should know. */
export interface ConnectorHistory {
  readonly status?: ConnectorStatus['kind'] | undefined;
  readonly lastError?: { readonly message: string; readonly at: number } | undefined;
  readonly connectFailure?: ConnectFailure | undefined;
}

/** The connectors of the present list, and what each has reported. One that has left it reports nothing. */
export interface ActiveConnectors {
  readonly entries: readonly ConnectorEntry[];
  /** Changes whenever a list is applied, even if it has the same connectors. */
  readonly generation: number;
  /** Throws for an id that is not in the list. */
  find(id: string): ConnectorEntry;
  has(controller: ConnectorController): boolean;
  /** Whose tool that is. */
  ownerOf(toolName: string): ConnectorController | undefined;
  historyOf(id: string): ConnectorHistory;
  setConnectFailure(id: string, failure: ConnectFailure | undefined): void;
  /** Ends all, and begins anew with these. */
  replace(connectors: readonly ConnectorDescriptor[]): void;
  /** Keeps the controllers of connectors that have not changed. */
  merge(connectors: readonly ConnectorDescriptor[]): void;
  /** For the same connectors in the same order, described anew. */
  describe(connectors: readonly ConnectorDescriptor[]): void;
  /** Ends all, without a word to anybody. */
  retire(): void;
}

export interface ControllerEvents {
  setTools(tools: readonly BridgeTool[]): void;
  onChanged(): void;
}

export interface ActiveConnectorsOptions {
  readonly build: (
    connector: ConnectorDescriptor,
    reports: ControllerEvents,
  ) => ConnectorController;
  /** Gets the tools of all. */
  readonly setTools: (tools: readonly BridgeTool[]) => void;
  /** `before`: the status that it had. */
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
  /** By connector id, as all that follows. */
  const tools = new Map<string, readonly BridgeTool[]>();
  const histories = new Map<string, ConnectorHistory>();
  /** By the tools' names: what the agent has, and whose it is. */
  let published = new Map<string, { readonly id: string; readonly tool: BridgeTool }>();

  const historyOf = (id: string): ConnectorHistory => histories.get(id) ?? {};

  /** The agent knows a tool by its name alone: of two with one name, only the first is there. */
  function pushTools(): void {
    published = new Map();
    for (const [id, list] of tools) {
      for (const tool of list)
        if (!published.has(tool.name)) published.set(tool.name, { id, tool });
    }
    setTools([...published.values()].map(({ tool }) => tool));
  }

  function enter(connector: ConnectorDescriptor): ConnectorEntry {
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
      entries = connectors.map(enter);
    },
    merge(connectors) {
      generation += 1;
      const before = new Map(entries.map((entry) => [entry.connector.id, entry]));
      const kept = new Set<ConnectorController>();
      entries = connectors.map((connector) => {
        const old = before.get(connector.id);
        if (!old || !isSameService(old.connector, connector)) return enter(connector);
        kept.add(old.controller);
        return { ...old, connector };
      });
      const ids = new Set(connectors.map(({ id }) => id));
      for (const [id, { controller }] of before) {
        if (!ids.has(id)) histories.delete(id);
        if (kept.has(controller)) continue;
        // The person who is in the browser for it learns that it was for nothing.
        if (ids.has(id) && controller.status.kind === 'connecting') {
          histories.set(id, { ...historyOf(id), connectFailure: 'cancelled' });
        }
        controller.retire();
        tools.delete(id);
      }
      pushTools();
    },
    describe(connectors) {
      generation += 1;
      entries = entries.map((entry, position) => ({
        ...entry,
        connector: connectors[position] ?? entry.connector,
      }));
    },
    retire,
  });
}

/** Another kind is authorized in another way. */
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
