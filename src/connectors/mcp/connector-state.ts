import type { Log } from '../../common/log.ts';
import type { BridgeTool, ConnectorsBridge } from '../../harness/index.ts';
import type { ConnectorStatus } from './controller.ts';
import { UNAVAILABLE_MESSAGE } from './texts.ts';

/**
 * Status and tools of one connector. Each operation remembers the generation in which it began. Its
 * results are ignored once a newer generation has begun, except a refusal of the grant.
 */
export interface ConnectorState {
  readonly status: ConnectorStatus;
  /** True if the connector is connected, even if it is temporarily unavailable. */
  readonly hasConnection: boolean;
  /** The tools that were last published. */
  readonly tools: readonly BridgeTool[];
  readonly generation: number;
  /** Makes the results of all running operations stale. Returns the new generation. */
  raiseGeneration(): number;
  isCurrent(generation: number): boolean;
  set(status: ConnectorStatus): void;
  /** Sets the status of a connector that has lost its connection, and removes its tools. */
  withdraw(status: ConnectorStatus): void;
  /** Sets the status to connected, and publishes the tools if they have changed. */
  publish(generation: number, tools: readonly BridgeTool[]): void;
  /** Sets the status from unavailable to connected. The tools stay. */
  recordToolCallSuccess(generation: number): void;
  /** Sets the status to unavailable and logs the reason. The tools stay. */
  recordUnavailable(generation: number, detail: string): void;
  /** Sets the status to unavailable in any generation. */
  setUnavailable(): void;
  /** Ends the connector without any notification, now or later. */
  retire(): void;
}

export interface ConnectorStateOptions {
  readonly bridge: Pick<ConnectorsBridge, 'setTools'>;
  readonly onChanged: () => void;
  readonly now?: (() => number) | undefined;
  readonly log: Log;
}

export function createConnectorState(options: ConnectorStateOptions): ConnectorState {
  const { bridge, onChanged, now = Date.now, log } = options;
  let status: ConnectorStatus = { kind: 'not_connected' };
  let tools: readonly BridgeTool[] = [];
  let generation = 0;
  let retired = false;

  const isCurrent = (began: number) => began === generation;

  function set(next: ConnectorStatus): void {
    status = next;
    if (!retired) onChanged();
  }

  function setUnavailable(): void {
    set({ kind: 'unavailable', message: UNAVAILABLE_MESSAGE, since: now() });
  }

  function setTools(): void {
    if (!retired) bridge.setTools(tools);
  }

  return Object.freeze<ConnectorState>({
    get status() {
      return status;
    },
    get hasConnection() {
      return status.kind === 'connected' || status.kind === 'unavailable';
    },
    get tools() {
      return tools;
    },
    get generation() {
      return generation;
    },
    raiseGeneration() {
      generation += 1;
      return generation;
    },
    isCurrent,
    set,
    withdraw(next) {
      const had = tools.length > 0;
      tools = [];
      set(next);
      if (had) setTools();
    },
    publish(began, list) {
      if (!isCurrent(began)) return;
      if (status.kind === 'connected' && JSON.stringify(list) === JSON.stringify(tools)) return;
      tools = list;
      set({ kind: 'connected' });
      setTools();
      log(`connected (${list.length} tools)`);
    },
    recordToolCallSuccess(began) {
      if (isCurrent(began) && status.kind === 'unavailable') set({ kind: 'connected' });
    },
    recordUnavailable(began, detail) {
      if (!isCurrent(began)) return;
      if (status.kind !== 'unavailable') log(`unavailable (${detail})`);
      setUnavailable();
    },
    setUnavailable,
    retire() {
      generation += 1;
      retired = true;
      status = { kind: 'not_connected' };
    },
  });
}
